/** Runs before each test file. A key that an earlier file has used would be redacted out of this one's texts. */
import { forgetSecrets } from '#core/log/redact.ts'

forgetSecrets()
