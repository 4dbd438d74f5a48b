import { backgroundFailure } from '#core/log/index.ts'

/** For what a turn can go without: `fallback` when it is absent, and when reading it fails, which is logged. */
export async function orElse<Value>(
  fallback: Value,
  phase: string,
  read: () => Value | Promise<Value> | undefined,
): Promise<Value> {
  try {
    return (await read()) ?? fallback
  } catch (error) {
    backgroundFailure(phase, error)
    return fallback
  }
}
