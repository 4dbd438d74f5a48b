/** Turning a downloaded video into a WAV file, with the converter of macOS or else with ffmpeg. */
import { execFile } from 'node:child_process'
import { createReadStream } from 'node:fs'
import { text } from 'node:stream/consumers'
import { promisify } from 'node:util'
import { AppError } from '#core/errors.ts'
import { hasCode } from '#core/util/error-code.ts'
import { RATE } from './wav.ts'

export class NoAudioTrack extends Error {
  override readonly name = 'NoAudioTrack'
}

/** Runs a program without a shell. A failure has the system's `code` and the program's `stderr`. */
export type RunProgram = (program: string, args: string[], signal: AbortSignal) => Promise<unknown>

/** An application that is started from the Finder has no Homebrew on its path. */
const FFMPEG_PLACES = ['ffmpeg', '/opt/homebrew/bin/ffmpeg', '/usr/local/bin/ffmpeg']

/** ffmpeg goes by content: a "video" that is a playlist would make it read other files of this computer. */
const ONLY_MEDIA = ['-protocol_whitelist', 'file', '-format_whitelist', 'mov,flv,matroska,mpegts,mp3,aac,ogg,wav']

/** Writes out the silences that a file only implies by its times, or every word behind them would seem too early. */
const WITH_ITS_SILENCES = ['-af', 'aresample=async=1:first_pts=0']

const runProgram: RunProgram = (program, args, signal) =>
  promisify(execFile)(program, args, { signal, killSignal: 'SIGKILL' })

/** Fails with `NoAudioTrack`, with words for the user, or with the signal's reason. */
export async function toWav(input: string, output: string, signal: AbortSignal, run = runProgram): Promise<void> {
  /** How the program failed. Nothing when it went well. */
  async function failureOf(program: string, args: string[]) {
    try {
      await run(program, args, signal)
      return undefined
    } catch (error) {
      signal.throwIfAborted()
      return {
        missing: hasCode(error, 'ENOENT'),
        said: error instanceof Error && 'stderr' in error ? `${error.stderr}` : '',
      }
    }
  }

  const afconvert = await failureOf('/usr/bin/afconvert', [
    '-f',
    'WAVE',
    '-d',
    `LEI16@${RATE}`,
    '-c',
    '1',
    input,
    output,
  ])
  if (!afconvert) return

  const sound = ['-vn', ...WITH_ITS_SILENCES, '-ac', '1', '-ar', `${RATE}`]
  const args = ['-loglevel', 'error', '-y', ...ONLY_MEDIA, '-i', input, ...sound, output]
  for (const place of FFMPEG_PLACES) {
    const ffmpeg = await failureOf(place, args)
    if (!ffmpeg) return
    if (ffmpeg.missing) continue
    throw /does not contain any stream|matches no streams/i.test(ffmpeg.said) ? new NoAudioTrack() : unreadable()
  }

  // afconvert says the same of a silent MP4 as of a file that it doesn't know.
  if (afconvert.said.includes('dta?') && (await isMp4(input))) throw new NoAudioTrack()
  throw afconvert.missing ? new AppError('这台电脑没有可用的音频转换程序，转不了视频的声音。', 503) : unreadable()
}

async function isMp4(path: string): Promise<boolean> {
  return (await text(createReadStream(path, { start: 4, end: 7 }))) === 'ftyp'
}

function unreadable(): AppError {
  return new AppError('这条视频的声音解不出来，文件格式墨萤不认识。', 502)
}
