import { open, unlink } from 'node:fs/promises'
import { generateSharingIdentity } from '@orvane-tavra/web-core/sharing'

const USAGE = 'usage: tavra-machine keygen --label <label> --out <path>'

const HELP = `${USAGE}

Makes the key pair of a machine. The private key goes into a new file at <path>, which only you can read. The public
key and its fingerprint are printed, for the owner of the vault who enrols the machine. <label> is 1 to 80 letters,
digits and hyphens, and is written nowhere: the owner names the machine.
`

const LABEL = /^[A-Za-z0-9-]{1,80}$/

/** The owner enrols the machine under a uid, which takes the place of this id. */
const UNENROLLED_USER_ID = 'machine-pending'

/** Runs the command with its arguments and returns its exit status. It never says why something failed. */
export async function runCommand(args: readonly string[]): Promise<number> {
  if (args.length === 1 && args[0] === '--help') {
    process.stdout.write(HELP)
    return 0
  }
  const path = keyFileOf(args)
  if (!path) {
    process.stderr.write(`${USAGE}\n`)
    return 2
  }
  try {
    await makeKeys(path)
    return 0
  } catch {
    process.stderr.write('tavra-machine keygen failed\n')
    return 1
  }
}

/** Returns the path of the key file, or undefined unless the arguments are exactly those of the usage line. */
function keyFileOf(args: readonly string[]): string | undefined {
  const [command, labelOption, label = '', outOption, path] = args
  const isKeygen = command === 'keygen' && labelOption === '--label' && outOption === '--out' && args.length === 5
  return isKeygen && LABEL.test(label) ? path : undefined
}

/**
 * Writes the private keys into a new file, and prints what everybody may read. Fails when there is anything at the path,
 * be it only a link.
 */
async function makeKeys(path: string) {
  const { publicRecord, privatePayload } = await generateSharingIdentity(UNENROLLED_USER_ID)
  const file = await open(path, 'wx', 0o600)
  try {
    await file.writeFile(JSON.stringify(privatePayload)).finally(() => file.close())
    await print(`${JSON.stringify(publicRecord)}\nfingerprint: ${publicRecord.keyId}\n`)
  } catch (error) {
    // Half a key, or one whose public key nobody has seen, would only be in the way of the next try.
    await unlink(path)
    throw error
  }
}

/** Fails when the text can't be written, for example because the output goes to a file on a full disk. */
function print(text: string): Promise<void> {
  return new Promise((resolve, reject) => {
    process.stdout.once('error', reject)
    process.stdout.write(text, (error) => (error ? reject(error) : resolve()))
  })
}
