import { CONVERSATION_ID, OPENCODE_SESSION_ID } from './conversation-ids'

/** What only some agents can do. Features ask for it, never for an agent by name. */
type AgentAbility =
  /** Its start commands are understood flag by flag, and its conversations can be connected by hand. */
  | 'keepFlags'
  /** Other sessions can go on from any of its answers. */
  | 'fork'
  /** Its questions are cards in the chat. */
  | 'showCards'
  /** What it takes behind a slash is known. */
  | 'listCommands'
  /** The chat can change its model. */
  | 'changeModel'
  /** Text can move between its input box and the chat. */
  | 'moveDrafts'
  /** It offers the next prompt in its empty input box. */
  | 'suggestPrompts'
  /** A prompt that was stopped before its answer goes back into the input box. */
  | 'returnPrompts'
  /** Its `/undo` puts the last prompt back into the input box. */
  | 'undoPrompts'
  /** It runs shells and agents beside the conversation, and shows its mode below its input box. */
  | 'workInBackground'

interface AgentFacts {
  name: string
  /** What people call it in a conversation. */
  shortName: string
  /** What is installed and started, as part of a sentence. */
  product: string
  templateId: string
  /** Support for it isn't finished. */
  isPreview?: true
  /** What the start command needs before a conversation's id to go on with it. */
  resume: string
  conversationId: RegExp
  can: readonly AgentAbility[]
}

const KNOWN_AGENTS = {
  claude: {
    name: 'Claude Code',
    shortName: 'Claude',
    product: 'Claude Code',
    templateId: 'builtin-claude-code',
    resume: '--resume',
    conversationId: CONVERSATION_ID,
    can: [
      'keepFlags',
      'fork',
      'showCards',
      'listCommands',
      'changeModel',
      'moveDrafts',
      'suggestPrompts',
      'returnPrompts',
      'workInBackground',
    ],
  },
  codex: {
    name: 'Codex',
    shortName: 'Codex',
    product: 'Codex',
    templateId: 'builtin-codex',
    resume: 'resume',
    conversationId: CONVERSATION_ID,
    can: ['keepFlags', 'fork', 'showCards', 'listCommands', 'changeModel'],
  },
  agy: {
    name: 'Antigravity',
    shortName: 'Antigravity',
    product: 'the Antigravity CLI',
    templateId: 'builtin-antigravity',
    isPreview: true,
    resume: '--conversation',
    conversationId: CONVERSATION_ID,
    can: [],
  },
  opencode: {
    name: 'OpenCode',
    shortName: 'OpenCode',
    product: 'OpenCode',
    templateId: 'builtin-opencode',
    isPreview: true,
    resume: '--session',
    conversationId: OPENCODE_SESSION_ID,
    can: ['undoPrompts'],
  },
} as const satisfies Readonly<Record<string, AgentFacts>>

/** An agent's command, which is also its name in stored records. */
export type AgentKind = keyof typeof KNOWN_AGENTS

/** The agent programs that Orvane knows. */
export const AGENTS: Readonly<Record<AgentKind, AgentFacts>> = KNOWN_AGENTS

export const AGENT_KINDS = Object.keys(AGENTS) as readonly AgentKind[]

/** The agents that can do something. */
export type AgentThatCan<Ability extends AgentAbility> = {
  [Kind in AgentKind]: Ability extends (typeof KNOWN_AGENTS)[Kind]['can'][number] ? Kind : never
}[AgentKind]

/** False for no agent, too. */
export function can<Ability extends AgentAbility>(
  agent: AgentKind | null | undefined,
  ability: Ability,
): agent is AgentThatCan<Ability> {
  return agent != null && AGENTS[agent].can.includes(ability)
}

/** Whether an agent can go on with a conversation of this id, which then needs no quotes in a command. */
export function canResume(agent: AgentKind | undefined, conversationId: string | undefined): boolean {
  return agent !== undefined && AGENTS[agent].conversationId.test(conversationId ?? '')
}

/** In a sentence, also while nobody knows which agent it is. */
export const agentName = (agent: AgentKind | null) => (agent ? AGENTS[agent].shortName : 'the agent')

/** The agent of that name, if there is one. */
export function agentNamed(name: unknown): AgentKind | null {
  return AGENT_KINDS.find(agent => agent === name) ?? null
}
