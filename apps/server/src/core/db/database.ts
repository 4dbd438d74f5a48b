/** What a parameter may be. `undefined` is SQL null. A JSON document goes in as `jsonb(value)`. */
export type SqlValue = string | number | boolean | Date | null | undefined | readonly string[] | readonly number[]

/**
 * Runs one statement with positional parameters. On every engine `jsonb` comes back parsed, `timestamptz` as a
 * `Date`, and `integer` and `bigint` (so `count(*)` too) as numbers; `numeric` stays text unless the SQL casts it.
 * A failure carries PostgreSQL's error `code`. The SQL has to run on PostgreSQL 15.
 */
export type Query = <Row = Record<string, unknown>>(
  sql: string,
  params?: readonly SqlValue[],
) => Promise<{ rows: Row[] }>

/** The embedded engine's data folder as a gzip-compressed tar archive. It can be read once. */
export type Dump = AsyncIterable<Uint8Array>

export interface TransactionOptions {
  /** For work that reads or rewrites whole tables: an external server gets 15 minutes for a statement, not two. */
  long?: boolean
}

/** An open database, whichever engine is behind it. */
export interface DatabaseHandle {
  query: Query
  /** Commits when `work` completes. When `work` or the commit fails, rolls back and raises that failure. */
  transaction<T>(work: (query: Query) => Promise<T>, options?: TransactionOptions): Promise<T>
  /** Has `use`, which must not wait for a statement, read the database as it is now. An external server has none. */
  dump?<T>(use: (dump: Dump) => Promise<T>): Promise<T>
  /** Takes what rows used to hold out of the engine's own files. Fails, before it begins, when the disk is too full. */
  shred?(): Promise<void>
  /** A second call gets the first one's promise. */
  close(): Promise<void>
}
