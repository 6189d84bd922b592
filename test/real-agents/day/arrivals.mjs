// What became of the messages, the questions and the answers of a day: sentences about what went wrong with them.

const CUT_MS = 100
const MARK = /\([A-Z]-\d+\)/
const timeOf = at => new Date(at).toISOString().slice(11, 23)
const short = text => JSON.stringify(text.length > 200 ? `${text.slice(0, 200)}…` : text)

/** `heard` are the texts with this message's mark, by conversation. It may still wait while the day isn't over. */
function wrongMessage({ text, refusal, isUnknown, waits, isPart, stops = 0, until }, heard, isOver) {
  const isUnderway = until === undefined
  if (isUnderway) return null
  const inEach = new Map(heard.map(({ conversation, times }) => [conversation, times]))
  const times = [...inEach.values()].reduce((sum, one) => sum + one, 0)
  if (times > 1 + stops) return `arrived ${times} times`
  if (times === 0) {
    const isLost = refusal === null && !isUnknown && (isOver || (!waits && Date.now() - until > 60_000))
    return isLost ? 'counts as sent, but never arrived' : null
  }
  if (refusal !== null && !isUnknown) return `was refused, but arrived: ${refusal}`
  const [first] = heard
  // Former versions of Claude Code send all that waited as one, each on lines of its own.
  const parts = first.text.split(/(?<=\([A-Z]-\d+\))\n/)
  if (isPart ? first.text.includes(text) : parts.some(part => part.trim() === text.trim())) return null
  const isJoined = first.text.includes(text.trim()) && first.text.match(new RegExp(MARK, 'g')).length > 1
  return `${isJoined ? 'arrived together with others' : 'was changed'}: ${short(first.text)}`
}

/** Each message arrives once and as it was written, unless its sender was told that it doesn't. */
export function wrongMessages(messages, marked, isOver) {
  return messages.flatMap(message => {
    const heard = marked.filter(({ mark }) => mark === message.mark)
    const wrong = wrongMessage(message, heard, isOver)
    return wrong ? `${timeOf(message.at)} ${message.mark} (${message.way}) ${wrong}` : []
  })
}

/** Each question has a card with all that is asked, and what the person chooses there is what the model hears. */
export function wrongCards({ letter, turns, cards, answers, unclear }, questions) {
  const wrongs = turns.flatMap(({ said, to, uses }, index) => {
    const asked = Object.entries(questions).find(([text]) => said.startsWith(text))?.[1]
    const next = turns[index + 1]?.from ?? Date.now()
    if (!asked || uses.length === 0 || next - to < 3000) return []
    // It ended with Orvane.
    if (unclear.some(span => span.from < to + 3000 && (span.to ?? Infinity) > to)) return []
    const shown = cards.filter(({ at }) => at > to && at < next)
    const about = `${timeOf(to)} ${letter}: ${short(said)}`
    if (shown.length === 0) return `${about} had no card`
    // Of several questions, some may not have been asked yet.
    if (index === turns.length - 1) return []
    const missing = asked.filter(words => !shown.some(({ text }) => text.includes(words)))
    return missing.length === 0 ? [] : `${about} had a card without ${short(missing.join(', '))}`
  })
  for (const { at, label } of answers) {
    const heard = turns.find(({ from, results }) => from > at && results)
    if (heard && !heard.results.includes(label))
      wrongs.push(
        `${timeOf(at)} ${letter}: it was answered ${short(label)}, but heard ${short(heard.results)}`,
      )
  }
  return wrongs
}

/** The chat has each text of the model, and each message of the conversation, as often as it was said. */
export function wrongChat({ letter, turns }, snapshot) {
  const { conversation, turns: shown, truncated } = snapshot
  const begin = truncated ? Date.parse(shown[0]?.ts) : 0
  const textsOf = role =>
    shown
      .filter(turn => turn.role === role)
      .flatMap(({ parts }) => parts.flatMap(({ kind, text }) => (kind === 'text' ? text.trim() : [])))
  const count = texts => {
    const counts = new Map()
    for (const text of texts) counts.set(text, (counts.get(text) ?? 0) + 1)
    return counts
  }
  const inThis = turns.filter(one => one.conversation === conversation && one.from > begin)
  const own = inThis.filter(({ said }) => MARK.test(said))
  // What a message meets at its very end, a program may throw away.
  const mayBeCut = ({ to, uses }, index) => uses.length === 0 && own[index + 1]?.from - to < CUT_MS
  const textsOfThose = list => count(list.flatMap(({ texts }) => texts.map(text => text.trim())))
  const said = textsOfThose(own.filter((one, index) => one.isWhole && !mayBeCut(one, index)))
  // What follows a summary has no mark, nor has what sub-agents say.
  const most = textsOfThose(inThis)
  const answers = count(textsOf('assistant'))
  const wrongs = [...said].flatMap(([text, times]) => {
    const seen = answers.get(text) ?? 0
    return seen >= times && seen <= most.get(text)
      ? []
      : `${letter}'s chat has ${seen} times what was said ${times} times: ${short(text)}`
  })
  const written = textsOf('user').join('\n')
  const heard = own.map(({ said }) => MARK.exec(said)[0])
  for (const mark of new Set(heard))
    if (!written.includes(mark)) wrongs.push(`${letter}'s chat lacks the message ${mark}`)
  return wrongs
}
