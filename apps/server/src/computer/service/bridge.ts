/** Sends one file request to a running computer, with bounds on its time and its answer. */
import { AppError } from '#core/errors.ts'
import { isRecord, parseJson } from '#core/util/json.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { RunningComputer } from './backend.ts'
import type { FileRequest } from './file-request.ts'
import { MAX_OUTPUT_BYTES } from './remote.ts'

const MIB = 1_048_576
const BASE_SECONDS = 8
const texts = zhCN.computerErrors

/**
 * Fails with 422 when the computer refuses. Only the refusals of the user's own computer are `explained`: what a
 * remote one prints is no text of ours. The type argument says what the operation answers; it isn't checked.
 */
export async function askFiles<Answer>(
  computer: Pick<RunningComputer, 'file'>,
  request: FileRequest,
  { explained }: { explained: boolean },
): Promise<Answer> {
  const json = JSON.stringify(request)
  const bringsPdf = request.operation === 'read_pdf'
  const seconds = BASE_SECONDS + Math.ceil(Math.max(json.length, bringsPdf ? MAX_OUTPUT_BYTES : 0) / MIB)
  const result = await computer.file(json, seconds, bringsPdf ? MAX_OUTPUT_BYTES : 2 * MIB)

  if (result.exitCode !== 0 && explained) throw new AppError(result.stderr || texts.fileFailed, 422)
  if (result.exitCode !== 0 || result.timedOut || result.interrupted || result.truncated) {
    throw new AppError(texts.fileFailedDetail, 422)
  }
  const answer = parseJson(result.stdout)
  if (!isRecord(answer)) throw new AppError(texts.invalidFileResponse, 502)
  return answer as Answer
}
