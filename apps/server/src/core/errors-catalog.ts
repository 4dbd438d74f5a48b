/*
 * Puts together the error codes, from an area and a status or from the category of a model
 * failure. The keys of `errorAreas` are the only source of `ErrorArea`, so an area added there is
 * accepted by `errorCode` at once.
 */
import type { ModelErrorCategory } from '@assistant/domain/model-errors'

/** The middle part of an error code, and what it stands for. */
const errorAreas = {
  AUTH: 'sign-in, sessions and signed links',
  INPUT: 'request data that does not parse or validate',
  ORIGIN: 'a page from an origin that is not allowed',
  ROUTINE: '定时任务',
  MEMORY: '记忆',
  THREAD: 'conversations',
  AGENT: '同学',
  TASK: 'tasks and their controls',
  PROACTIVE: "a task's conversation belongs to another 同学",
  ARTIFACT: 'the side panel: presented files, their versions and the panel layout',
  GEN: 'everything else, including provider failures (OV-GEN-502)',
} as const

export type ErrorArea = keyof typeof errorAreas

export function errorCode(area: ErrorArea, status: number): string {
  return `OV-${area}-${status}`
}

/**
 * `MODEL` is no key of `errorAreas`, so `errorCode` can't produce these.
 */
export function modelErrorCode(category: ModelErrorCategory): string {
  return `OV-MODEL-${category.toUpperCase()}`
}
