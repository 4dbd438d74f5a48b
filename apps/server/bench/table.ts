/** What was measured without the server, and through it. */
export interface Samples<Time = number> {
  direct: Time[]
  served: Time[]
}

const HEADINGS = ['', '', 'direct', 'server', 'added', 'ratio', 'spread']

/** One line for each case and moment, in the order in which they were first added. */
export class Table {
  readonly #rows = new Map<string, Samples & { labels: string[] }>()

  add(name: string, moment: string, samples: Samples): void {
    const key = `${name}: ${moment}`
    const row = this.#rows.get(key) ?? { labels: [name, moment], direct: [], served: [] }
    this.#rows.set(key, row)
    row.direct.push(...samples.direct)
    row.served.push(...samples.served)
  }

  toString(): string {
    return columns([HEADINGS, ...[...this.#rows.values()].map((row) => [...row.labels, ...figuresOf(row)])])
  }
}

/** The first line has the headings. A column without one holds labels, and any other figures. */
export function columns(lines: string[][]): string {
  const widthOf = (column: number) => Math.max(...lines.map((cells) => cells[column]?.length ?? 0))
  const padded = (cell: string, column: number) =>
    lines[0]?.[column] ? cell.padStart(widthOf(column)) : cell.padEnd(widthOf(column))
  return lines.map((cells) => cells.map(padded).join('  ')).join('\n')
}

/** The spread is that of the middle half of the server's times: a difference within it may be noise. */
function figuresOf(samples: Samples): string[] {
  const [direct, served] = [quantile(samples.direct, 0.5), quantile(samples.served, 0.5)]
  const spread = (quantile(samples.served, 0.75) - quantile(samples.served, 0.25)) / 2
  const times = [direct, served, served - direct].map((ms) => ms.toFixed(1))
  return [...times, (served / direct).toFixed(2), `±${spread.toFixed(1)}`]
}

export function quantile(values: number[], share: number): number {
  return values.toSorted((a, b) => a - b)[Math.round((values.length - 1) * share)] ?? Number.NaN
}
