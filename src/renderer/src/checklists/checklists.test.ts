import { expect, test } from 'vitest'
import type { Checklist } from '../../../shared/organisation/checklists'
import { describeDue, isSettledDue } from './due'
import { checklistForAgent } from './for-agent'

test.each([
  ['2026-03-04', '3d overdue', 'overdue'],
  ['2026-03-07', 'Today', 'today'],
  ['2026-03-08', 'Tomorrow', 'soon'],
  ['2026-03-09', 'Mon', 'soon'],
  ['2026-03-13', 'Fri', 'soon'],
  ['2026-03-14', 'Mar 14', 'later'],
  ['2027-01-02', 'Jan 2, 2027', 'later'],
])('on Saturday 2026-03-07, %s is %s', (due, label, tone) =>
  expect(describeDue(due, '2026-03-07')).toEqual({ label, tone }),
)

test('a year that is still being typed is no date', () =>
  expect(['', '2027-05-01', '0202-05-01', '20277-05-01'].map(isSettledDue)).toEqual([
    true,
    true,
    false,
    false,
  ]))

test('an agent reads what to do, and how to say that it is done', () => {
  const items = [
    { id: 'a', text: 'Build', createdAt: 1, doneAt: 2 },
    { id: 'b', text: 'Test', createdAt: 1 },
  ]
  const checklist = { id: 'c1', title: 'Ship', items } as Checklist
  expect(checklistForAgent(checklist, 'Web').split('\n')).toEqual([
    'Checklist "Ship" (id c1)',
    'Project: Web',
    '',
    '1. [x] Build',
    '2. [ ] Test',
    '',
    'Work through the open items. When one is done, check it off with the Orvane MCP tool checklist_check (checklist: "c1", item: its number).',
  ])
  expect(checklistForAgent({ ...checklist, due: '2026-03-07' }, 'Web').split('\n')[1]).toBe(
    'Project: Web · Due: 2026-03-07',
  )
})
