/*
 * Checks which converter `toWav` turns to and how each kind of failure ends, with a fake `run` so
 * that no program is started. The input is a real file, because `toWav` may read its first bytes.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { type RunProgram, toWav } from './convert.ts'

const AFCONVERT = '/usr/bin/afconvert'
const BREW = '/opt/homebrew/bin/ffmpeg'
/**
 * Four bytes come before `ftyp`, which is where `isMp4` looks for it.
 */
const MP4 = '\0\0\0 ftypisom'

/** `installed` gives each program's error output; with none it succeeds. */
async function convert(installed: Record<string, string>, content: string, signal = new AbortController().signal) {
  const input = join(temporaryFolder(), 'media')
  writeFileSync(input, content)
  const run: RunProgram = async (program) => {
    const stderr = installed[program]
    if (stderr !== '') throw Object.assign(new Error(), { code: stderr ? 1 : 'ENOENT', stderr })
  }
  // `String` gives an error's name and message, so one table can match a class name or words for
  // the user.
  return toWav(input, `${input}.wav`, signal, run).then(() => 'converted', String)
}

// In the third row a program that ran and failed ends the search: the Homebrew one would succeed,
// but isn't tried. The two `dta?` rows differ only in the content, which decides between silence
// and an unknown format.
test.each([
  [{ [AFCONVERT]: '', ffmpeg: 'never run' }, MP4, 'converted'],
  [{ [AFCONVERT]: 'typ?', [BREW]: '' }, MP4, 'converted'],
  [{ ffmpeg: 'Invalid data', [BREW]: '' }, MP4, '声音解不出来'],
  [{ ffmpeg: 'Stream map Matches No Streams' }, MP4, 'NoAudioTrack'],
  [{ [AFCONVERT]: "failed ('dta?')" }, MP4, 'NoAudioTrack'],
  [{ [AFCONVERT]: "failed ('dta?')" }, 'FLV', '声音解不出来'],
  [{}, MP4, '没有可用的音频转换程序'],
])('with %j, %j ends as %s', async (installed, content, outcome) => {
  expect(await convert(installed, content)).toContain(outcome)
})

test('a converter that was killed by an abort has not failed', async () => {
  expect(await convert({ ffmpeg: 'Killed' }, MP4, AbortSignal.abort(new Error('stopped')))).toBe('Error: stopped')
})
