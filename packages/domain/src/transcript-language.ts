/** Whether a transcript is in another language than Chinese, so that its card offers a translation. */
export function transcriptNeedsChinese({ segments }: { segments: readonly { text: string }[] }): boolean {
  const spoken = segments.map(({ text }) => text).join('')
  const kanaOrHangul = /[\u3040-\u30ff\uac00-\ud7af]/
  if (kanaOrHangul.test(spoken)) return true
  const ideographs = spoken.match(/[\u4e00-\u9fff]/g)?.length ?? 0
  const letters = spoken.match(/[A-Za-z\u00c0-\u024f\u0400-\u04ff]/g)?.length ?? 0
  return ideographs < letters
}
