/*
 * Checks how source attributes are read, how components are named, and how markers are kept by
 * path, with storage in memory or none at all.
 */
import { expect, test } from 'vitest'
import { memoryStorage } from '../storage'
import { componentName } from './components'
import { type Marker, MarkerStore } from './markers'
import { parseSourceAttr } from './source-attribute'

// The column may be missing but, like the line, can't be 0. The colon of `C:` stays in the file,
// as no digit follows it.
test.each([
  ['src/App:12:5', { file: 'src/App', line: 12 }],
  [' src/App:12 ', { file: 'src/App', line: 12 }],
  ['C:/src/App:12', { file: 'C:/src/App', line: 12 }],
  ['src/App', null],
  ['src/App:12:0', null],
  [':12', null],
  [undefined, null],
])('reads the source %s', (value, source) => {
  expect(parseSourceAttr(value)).toEqual(source)
})

const Save = () => null

test('knows components by their names, through what wraps them', () => {
  const render = function Field() {}
  expect(
    [Save, { type: Save }, { render }, { displayName: 'Own', type: Save }, 'div', null].map(componentName),
  ).toEqual(['Save', 'Save', 'Field', 'Own', null, null])
})

test('markers stay with their page, the last fifty of them', () => {
  const area = memoryStorage()
  const store = new MarkerStore(area)
  const marker = (id: string): Marker => ({
    id,
    x: 0,
    y: 0,
    selector: null,
    comment: id,
    status: 'sending',
    at: '',
  })
  // Ids 0 to 50 are 51 markers, so the last one pushes out 0.
  for (let index = 0; index <= 50; index++) store.upsert('/', marker(String(index)))
  store.updateStatus('/', '7', 'done')
  expect(store.list('/')).toHaveLength(50)
  expect(store.list('/').map(({ id }) => id)).not.toContain('0')
  expect(store.list('/').find(({ id }) => id === '7')?.status).toBe('done')
  // An id that has dropped out isn't added again; the list comes back as it was.
  expect(store.updateStatus('/', '0', 'done')).toHaveLength(50)
  expect(store.list('/other')).toEqual([])
  // Written past the store: `a` lacks its y, so reading drops it along with the null.
  area.setItem('tellwick:markers:/', '[{"id":"a","x":1},null,{"id":"b","x":1,"y":1}]')
  expect(store.list('/').map(({ id }) => id)).toEqual(['b'])
})

test('without a storage, there are no markers, and nothing fails', () => {
  // Null here makes the tab's storage null too, so picking isn't remembered either.
  const store = new MarkerStore(null)
  store.setPickingActive(true)
  store.upsert('/', { id: 'a', x: 0, y: 0, selector: null, comment: '', status: 'done', at: '' })
  store.clear('/')
  expect([store.isPickingActive(), store.list('/')]).toEqual([false, []])
})
