/*
 * Pins how the settings search matches words, on two small made-up pages, and that shortcuts are
 * found by their description.
 */
import { expect, test } from 'vitest'
import type { Category } from '../categories'
import { findSettings, findShortcuts } from './find-settings'

/**
 * Holds only the fields set here; the cast covers the rest of the type.
 */
const page = (label: string, rows: Record<string, string>) => ({ id: label, label, rows }) as Category
const PAGES = [
  page('Sidebar', { 'Sidebar Font Size': 'font size text', 'Show Playground': 'playground' }),
  page('Terminal', { 'Terminal Configuration': 'font shell 글꼴', 'App Links in Terminal': 'url' }),
]

// Each word of the query must begin a word of the row, in any case: "fo si" fits "Font Size", but
// "ont" fits nothing. A query without words finds nothing.
test.each([
  ['fo si', ['Sidebar Font Size']],
  ['FONT', ['Sidebar Font Size', 'Terminal Configuration']],
  ['  sidebar ', ['Sidebar Font Size', 'Show Playground']],
  ['글', ['Terminal Configuration']],
  ['ont', []],
  ['font printer', []],
  ['', []],
  ['?!', []],
])('“%s” finds %j', (query, titles) => {
  expect(findSettings(query, PAGES).flatMap(({ titles }) => titles)).toEqual(titles)
})

test('shortcuts are found by what they do', () => {
  expect(findShortcuts('board shortcut')).toEqual(['openBoard'])
  expect(findShortcuts('-')).toEqual([])
})
