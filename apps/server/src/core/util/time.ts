/** The calendar date of this machine's clock, as "YYYY-MM-DD". Such texts compare as their days do. */
export function localDay(time: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  return `${time.getFullYear()}-${twoDigits(time.getMonth() + 1)}-${twoDigits(time.getDate())}`
}

export function localTimeZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone
}
