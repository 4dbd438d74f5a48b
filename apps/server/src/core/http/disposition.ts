/** The Content-Disposition of something to show under this name. */
export function inlineDisposition(name: string): string {
  // A URI may hold these four as they are. This header may not: a browser then drops the whole name.
  const encoded = encodeURIComponent(name).replace(
    /['()*]/g,
    (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`,
  )
  return `inline; filename*=UTF-8''${encoded}`
}
