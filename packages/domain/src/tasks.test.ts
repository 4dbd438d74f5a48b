/*
 * Parses monitor inputs that differ only in their condition and value, and compares the refinement
 * messages.
 */
import { expect, test } from 'vitest'
import { monitorInputSchema } from './tasks.ts'

// An empty object passes because the condition defaults to "change", which needs no value.
// "Infinity" converts to a number but isn't finite, and "19 元" converts to NaN.
test.each([
  [{}, []],
  [{ condition: 'contains', value: '  ' }, ['Enter a condition value']],
  [{ condition: 'price_below', value: '19.9' }, []],
  [{ condition: 'price_below', value: '0' }, ['Enter a positive price']],
  [{ condition: 'price_below', value: 'Infinity' }, ['Enter a positive price']],
  [{ condition: 'price_below', value: '19 元' }, ['Enter a positive price']],
])('the monitor %j has the issues %j', (monitor, messages) => {
  const issues = monitorInputSchema.safeParse({ title: 'Kettle', url: 'https://shop.example', ...monitor }).error
    ?.issues
  expect(issues?.map(({ message }) => message) ?? []).toEqual(messages)
})
