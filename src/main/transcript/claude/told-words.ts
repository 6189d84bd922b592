import { asRecord, type JsonRecord, textOf } from '../../disk/json-record'
import { claudeResultText } from './blocks'

const TOLD = /^The user doesn't want to proceed .* the user said:\n(.+)$/s

/**
 * What the person said in answer to a call. A tool's result may say anything, also that it comes from the person, so only
 * fields count that the agent program itself fills, and the results of calls that nobody but the person answers.
 */
export function toldWords(tool: string, record: JsonRecord, content: unknown): string {
  if (typeof record.userFeedback === 'string') return record.userFeedback
  if (tool === 'AskUserQuestion') return answersIn(asRecord(record.toolUseResult))
  // Older versions note the words about a plan nowhere else.
  return tool === 'ExitPlanMode' ? (TOLD.exec(claudeResultText(content))?.[1] ?? '') : ''
}

function answersIn({ questions, answers }: JsonRecord): string {
  if (!Array.isArray(questions)) return ''
  const found = questions.map(asRecord).flatMap(({ question, header }) => {
    const answer = textOf(asRecord(answers)[textOf(question)])
    return answer === '' ? [] : { header: textOf(header), answer }
  })
  return found
    .map(({ header, answer }) => (found.length > 1 && header !== '' ? `${header}: ${answer}` : answer))
    .join('\n')
}
