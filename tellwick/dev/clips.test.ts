/*
 * Pins the exact text made of two clips, one with an element and a priority and one with neither,
 * then of a single clip, which gets no number.
 */
import { expect, test } from 'vitest'
import type { ElementDescription } from '../picking/describe-element'
import { renderDevClipList } from './clips'

test('copies what a developer needs, numbered when there are several', () => {
  // The cast lets the sample hold just the fields that the renderer reads.
  const element = {
    tag: 'button',
    selector: 'button.save',
    text: '저장',
    attributes: { 'react-components': 'App > Save', 'data-twk-source': 'src/save.tsx:7' },
  } as unknown as ElementDescription
  const clips = [
    { comment: ' 저장이 안 됩니다 ', screen: '/phone', element, priority: 'high' as const },
    { comment: '느려요', screen: '/', element: null, priority: 'unset' as const },
  ]
  expect(renderDevClipList(clips)).toBe(`1. [피드백] 저장이 안 됩니다
   화면: /phone
   요소: button.save "저장"
   컴포넌트: App > Save
   소스: src/save.tsx:7
   우선순위: high

2. [피드백] 느려요
   화면: /`)
  expect(renderDevClipList(clips.slice(1))).toBe('[피드백] 느려요\n화면: /')
})
