/** The program that changes settings files, as far as the wire shows it: prints a fixed answer to each operation. */
import { appendFileSync, readFileSync } from 'node:fs'
import { createInterface } from 'node:readline'

const [folder = ''] = process.argv.slice(2)
const { endsAfter, ...answers } = JSON.parse(readFileSync(`${folder}/answers`, 'utf8'))
for await (const line of createInterface(process.stdin)) {
  appendFileSync(`${folder}/requests`, `${line}\n`)
  const { operation } = JSON.parse(line)
  process.stdout.write(answers[operation])
  if (operation === endsAfter) process.exit()
}
