/** How a turn stands, as its record tells it. */
import type { TurnRecord } from '../threads/types.ts'

/** A turn that brings the process down must not be tried at every start. */
const MAX_RESUMES = 2

/** The statuses of the turns that `wasCutOff`, for finding them in the store. */
export const CUT_OFF_STATUSES = ['awaiting_resume', 'closed'] as const

export function endedNormally({ outcome }: TurnRecord): boolean {
  return outcome === 'normal'
}

/** Whether anybody has stopped it, also when the user has spoken since. */
export function wasStopped({ outcome }: TurnRecord): boolean {
  return outcome === 'stopped' || outcome === 'interjected'
}

/** The user pressed stop, during the turn or after it: nothing is to follow it by itself. */
export function haltedByUser(turn: TurnRecord | undefined): boolean {
  return turn?.stoppedByUser === true
}

/** The process ended while the turn ran. */
export function wasCutOff({ status }: TurnRecord): boolean {
  return status !== undefined
}

/** Cut off, and a start has still to think of resuming it. */
export function isToBeResumed({ status }: TurnRecord): boolean {
  return status === 'awaiting_resume'
}

/** It goes on with a turn that was cut off. */
export function resumesCutOff({ trigger, afterCutOffs }: TurnRecord): boolean {
  return trigger === 'resume' && Boolean(afterCutOffs)
}

/** So many before it were cut off that it isn't resumed when it is cut off too. */
export function isLastTry({ afterCutOffs = 0 }: TurnRecord): boolean {
  return afterCutOffs >= MAX_RESUMES
}

/** The `afterCutOffs` of a turn that the server starts after this one. */
export function cutOffsUpTo(turn: TurnRecord | undefined): number | undefined {
  return turn && wasCutOff(turn) ? (turn.afterCutOffs ?? 0) + 1 : undefined
}
