/** What background work is made from: tasks, watched pages and goals. */
import { z } from 'zod'

/** The routine id of the built-in daily check-in. */
export const CHECK_IN_ROUTINE = 'daily-check-in'

export const createTaskSchema = z.object({
  title: z.string().trim().min(1).max(160).optional(),
  prompt: z.string().trim().min(1).max(12_000),
  /** The chat's model is offered each, and reads in the text `chatTools.delegateTask` what it is for. */
  kind: z.enum(['agent', 'document', 'monitor', 'finance', 'plan']).default('agent'),
  goalId: z.string().optional(),
  milestoneId: z.string().min(1).max(200).optional(),
  input: z.record(z.string(), z.unknown()).default({}),
})

export const monitorInputSchema = z
  .object({
    title: z.string().min(1).max(160),
    url: z.url().max(4096),
    condition: z.enum(['change', 'contains', 'price_below']).default('change'),
    value: z.string().max(300).default(''),
    intervalMinutes: z.int().min(1).max(10_080).default(15),
  })
  .refine(({ condition, value }) => condition === 'change' || value.trim() !== '', 'Enter a condition value')
  .refine(({ condition, value }) => condition !== 'price_below' || isPrice(Number(value)), 'Enter a positive price')

export const goalInputSchema = z.object({
  title: z.string().trim().min(1).max(160),
  description: z.string().max(4000).default(''),
  category: z.string().max(80).default('Personal'),
  milestones: z.array(z.string().min(1).max(200)).max(20).default([]),
})

export type CreateTask = z.output<typeof createTaskSchema>
export type MonitorInput = z.output<typeof monitorInputSchema>
export type GoalInput = z.output<typeof goalInputSchema>

function isPrice(amount: number): boolean {
  return Number.isFinite(amount) && amount > 0
}
