/*
 * Checks that a server's chosen name and the host of its URL join into one shown name, and that
 * the name without its host keeps no bracket.
 */
import { expect, test } from 'vitest'
import { readMcpEntry } from '../config/entries.ts'
import { nameWithHost, nameWithoutHost } from './shown-name.ts'

test.each([
  ['Notion 官方', 'https://notion-mcp.example/mcp', 'Notion 官方（notion-mcp.example）'],
  ['Notion（mcp.notion.com）', 'https://a.example', 'Notion mcp.notion.com（a.example）'],
  [`Notion${' '.repeat(90)}`, 'http://[::1]:80/', 'Notion（[::1]）'],
  ['很'.repeat(90), 'http://localhost/mcp', `${'很'.repeat(40)}（localhost）`],
  ['a.example', 'https://a.example/mcp', 'a.example'],
  ['()', 'https://a.example/mcp', 'a.example'],
])('%j at %s is shown as %s', (name, url, shown) => {
  expect(nameWithHost(name, readMcpEntry('s', { url }))).toBe(shown)
  // Where the bare host is the whole name, there is nothing to strip.
  expect(nameWithoutHost(shown)).not.toContain('（')
})
