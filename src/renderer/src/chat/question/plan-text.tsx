import { parseInline } from '../../../../shared/markdown/inline'
import { inOrder } from '../markdown/in-order'
import { Inline } from '../markdown/markdown'

const FENCE = /^\s*(?:```|~~~)/
const ROW = /^(\s*)(#{1,6}\s+)?(.*)$/s

interface Row {
  text: string
  isCode: boolean
}

/** A plan, each of its lines in a row of its own. What its marks mean is drawn as in the chat. */
export const PlanText = ({ lines }: { lines: readonly string[] }) =>
  inOrder(rowsOf(lines), ({ text, isCode }, index) => (
    <>
      {index > 0 && '\n'}
      {isCode ? text : <PlanRow text={text} />}
    </>
  ))

function rowsOf(lines: readonly string[]): Row[] {
  let isCode = false
  return lines.flatMap(text => {
    if (!FENCE.test(text)) return { text, isCode }
    isCode = !isCode
    return []
  })
}

function PlanRow({ text }: { text: string }) {
  const [, indent, heading, words = ''] = ROW.exec(text)!
  const nodes = <Inline nodes={parseInline(words)} />
  return (
    <>
      {indent}
      {heading ? <strong>{nodes}</strong> : nodes}
    </>
  )
}
