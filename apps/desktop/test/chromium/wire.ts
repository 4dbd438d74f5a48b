/** JSON that keeps bytes and `undefined`. The text of these two functions also runs in the page. */

export function encode(value: unknown): string {
  return JSON.stringify(value, (_key, member) => {
    if (member === undefined) return { $undefined: true }
    return member instanceof Uint8Array ? { $bytes: [...member] } : member
  })
}

export function decode(text: string): unknown {
  return JSON.parse(text, (_key, member) => {
    if (member?.$undefined) return undefined
    return member?.$bytes ? new Uint8Array(member.$bytes) : member
  })
}
