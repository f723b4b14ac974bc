/** The small scripts that browsers and AI apps start, since they can name only one file as the program to run. */
import { quoteBatch, quoteShell } from './quoting.ts'

interface LaunchedProgram {
  platform: NodeJS.Platform
  /** The program that runs `program`, such as Node. */
  runtime: string
  /** An environment variable without which the runtime would start as an app. */
  runAsScriptSwitch?: string
  program: string
  /** Given to the program before the arguments that the script itself gets. */
  args?: readonly string[]
}

/** Returns the text of a script that runs the program, whatever characters the paths hold. */
export function launchScript({ platform, runtime, runAsScriptSwitch, program, args = [] }: LaunchedProgram): string {
  const words = [runtime, program, ...args]
  if (platform !== 'win32') {
    const setSwitch = runAsScriptSwitch ? `export ${runAsScriptSwitch}=1\n` : ''
    return `#!/bin/sh\n${setSwitch}exec ${words.map(quoteShell).join(' ')} "$@"\n`
  }

  const command = `${words.map(quoteBatch).join(' ')} %*`
  const lines = ['@echo off', ...(runAsScriptSwitch ? [`set "${runAsScriptSwitch}=1"`] : []), command]
  // The command interpreter reads each next line in the console's code page, which differs between countries.
  if (/[^ -~]/.test(command)) lines.unshift(SWITCH_TO_UTF8)
  return lines.map((line) => `${line}\r\n`).join('')
}

/** Returns what a launch script runs: the runtime and the program. Other scripts give nothing. */
export function launchedFiles(script: string): string[] {
  const posix = /^exec ('(?:[^']|'\\'')*') ('(?:[^']|'\\'')*')/m.exec(script)
  if (posix) return posix.slice(1).map((word) => word.slice(1, -1).replaceAll(`'\\''`, "'"))
  const batch = /^"([^"]*)" "([^"]*)"/m.exec(script)
  return (batch ?? []).slice(1).map((word) => word.replaceAll('%%', '%'))
}

export function launchScriptName(platform: NodeJS.Platform, name: string): string {
  return platform === 'win32' ? `${name}.bat` : name
}

/** With its full path: a bare `chcp` would first be looked for in the folder where the AI app happens to work. */
const SWITCH_TO_UTF8 = '@"%SystemRoot%\\System32\\chcp.com" 65001 >nul'
