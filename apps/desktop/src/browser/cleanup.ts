/** Lets every cleanup run to its end, and then fails with all their failures. */
export async function cleanUp(message: string, cleanups: (() => unknown)[]): Promise<void> {
  const outcomes = await Promise.allSettled(cleanups.map(async (cleanup) => cleanup()))
  const failures = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : []))
  if (failures.length > 0) throw new AggregateError(failures, message)
}
