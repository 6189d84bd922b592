interface ModelLabel {
  text: string
  /** False when the model isn't known and the text is its id. */
  named: boolean
}

const NUMBER = '[1-9]\\d?'
const CLAUDE = new RegExp(
  `^(?:anthropic/)?claude-(opus|sonnet|haiku|fable|mythos)-(${NUMBER})(?:-(0|${NUMBER}))?$`,
)
const OTHERS = new RegExp(`^(gpt|glm)-(${NUMBER}(?:\\.${NUMBER})?)(-sol)?$`)

/** A model's id in short: "claude-opus-4-5" is "Opus 4.5". */
export function modelLabel(id: string): ModelLabel {
  const claude = CLAUDE.exec(id)
  if (claude) {
    const [, family = '', major, minor] = claude
    const version = minor === undefined ? major : `${major}.${minor}`
    return { text: `${family[0]!.toUpperCase()}${family.slice(1)} ${version}`, named: true }
  }
  const [, maker, version, sol] = OTHERS.exec(id) ?? []
  if (!maker || (maker === 'glm' && sol)) return { text: id, named: false }
  return { text: `${maker.toUpperCase()}-${version}${sol ? '-Sol' : ''}`, named: true }
}
