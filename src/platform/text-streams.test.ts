import { expect, test } from 'vitest'
import { TextStreams } from './text-streams'

test('texts join while the page is behind, and each is answered when it has dealt with it', () => {
  const sent: { message: string[]; taken: () => void }[] = []
  const streams = new TextStreams((head, texts, taken) =>
    sent.push({ message: [...head, texts.join('')], taken }),
  )
  const taken: string[] = []
  const add = (id: string, text: string) => streams.add(['output', id], [text], () => taken.push(text))
  const messages = () => sent.map(({ message }) => message.join(' '))

  for (const text of ['1', '2', '3', '4', '5']) add('a', text)
  add('b', 'x')
  expect(messages()).toEqual(['output a 1', 'output a 2', 'output a 3', 'output b x'])

  sent[0]!.taken()
  expect(messages().slice(4)).toEqual(['output a 45'])
  expect(taken).toEqual(['1'])
  for (const { taken } of sent.slice(1)) taken()
  expect(taken).toEqual(['1', '2', '3', 'x', '4', '5'])

  for (const text of ['6', '7', '8', '9']) add('a', text)
  streams.flush()
  expect(messages().slice(5)).toEqual(['output a 6', 'output a 7', 'output a 8', 'output a 9'])
})
