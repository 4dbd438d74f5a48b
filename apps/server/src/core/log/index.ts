export { redactConsole } from './console.ts'
export { FileLog, scrubLogDirectory, scrubLogText } from './file-log.ts'
export { backgroundFailure, configureLogs, describeError, log, withoutProgramFolder } from './logger.ts'
export {
  isPlainWord,
  isSecretField,
  isSecretVariable,
  isToken,
  MIN_SECRET_LENGTH,
  maskText,
  REDACTED,
  redact,
  redactText,
  rememberCredential,
  rememberNamedSecret,
  rememberSecret,
} from './redact.ts'
