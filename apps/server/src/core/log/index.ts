export { redactConsole } from './console.ts'
export { FileLog, scrubLogDirectory, scrubLogText } from './file-log.ts'
export { backgroundFailure, configureLogs, describeError, log, withoutProgramFolder } from './logger.ts'
export {
  isToken,
  maskText,
  REDACTED,
  redact,
  redactText,
  rememberCredential,
  rememberNamedSecret,
  rememberSecret,
  rememberTyped,
} from './redact.ts'
