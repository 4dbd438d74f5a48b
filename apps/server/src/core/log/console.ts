import { formatWithOptions, type InspectOptions, inspect } from 'node:util'
import { isSecretVariable } from '../secrets/secret-names.ts'
import { redactText, rememberSecret } from './redact.ts'

let wrapped = false

/** Remembers the secrets of the environment and, once, makes the console redact all it prints, libraries' too. */
export function redactConsole(): void {
  for (const [name, value] of Object.entries(process.env)) if (isSecretVariable(name)) rememberSecret(value)
  if (wrapped) return
  wrapped = true

  // Without colours: their escape codes would hide the start of a word from the token patterns.
  const printInspected = console.log.bind(console)
  console.dir = (value: unknown, options?: InspectOptions) =>
    printInspected(redactText(inspect(value, { ...options, colors: false })))
  for (const method of ['log', 'info', 'warn', 'error', 'debug', 'trace'] as const) {
    const print = console[method].bind(console)
    console[method] = (...values: unknown[]) => print(redactText(formatWithOptions({ colors: false }, ...values)))
  }
}
