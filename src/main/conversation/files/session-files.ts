import { ATTACHMENT_IMAGE_REF } from '../../../shared/conversation/file-mentions'
import { addLinkedText, resolveTargets, targetsIn } from '../../../shared/conversation/mentioned-paths'
import { gently } from '../../disk/steps'
import type { ConversationDependencies } from '../dependencies'
import type { Transcripts } from '../sessions/transcripts'
import { readChatAttachmentImage } from './attachments'

/** The pictures of one message are asked for at once, and again while the chat is scrolled. */
const RECENT_MS = 3000

export interface MentionedPaths {
  paths: ReadonlySet<string>
  cwd?: string
}

type Needs = Pick<ConversationDependencies, 'session' | 'reader' | 'home' | 'attachmentRoot'>

/** Pictures, whole outputs and files that a conversation names: nothing else of the disk is open to its chat. */
export class SessionFiles {
  /** The files named in outputs that were read whole, by session and the output's reference. */
  private readonly wholeOutputs = new Map<string, Map<string, ReadonlySet<string>>>()
  private readonly recent = new Map<string, { at: number; reading: Promise<MentionedPaths> }>()

  constructor(
    private readonly deps: Needs,
    private readonly transcripts: Transcripts,
  ) {}

  forget(sessionId: string): void {
    this.wholeOutputs.delete(sessionId)
    this.recent.delete(sessionId)
  }

  /** A picture as a data URL. */
  async image(sessionId: string, ref: string): Promise<string | null> {
    if (!ref.startsWith(ATTACHMENT_IMAGE_REF)) {
      return this.lookUp(sessionId, () => this.deps.reader.image(sessionId, ref))
    }
    const path = ref.slice(ATTACHMENT_IMAGE_REF.length)
    const isNamed =
      (await this.recentMentionedPaths(sessionId)).paths.has(path) ||
      (await this.mentionedPaths(sessionId)).paths.has(path)
    return isNamed ? readChatAttachmentImage(this.deps.attachmentRoot(), path) : null
  }

  async toolOutput(sessionId: string, ref: string): Promise<string | null> {
    const output = await this.lookUp(sessionId, () => this.deps.reader.toolOutput(sessionId, ref))
    if (output === null) return null
    const targets = new Set<string>()
    addLinkedText(targets, output)
    const outputs = this.wholeOutputs.get(sessionId) ?? new Map()
    this.wholeOutputs.set(sessionId, outputs.set(ref, targets))
    return output
  }

  /** The absolute paths of the files that the conversation shows as links. */
  async mentionedPaths(sessionId: string): Promise<MentionedPaths> {
    const { cwd, remoteHost } = this.deps.session(sessionId) ?? {}
    const place = cwd === undefined ? {} : { cwd }
    // The paths of another machine name nothing on this one.
    if (remoteHost !== undefined) return { paths: new Set(), ...place }
    try {
      const read = await this.transcripts.read(sessionId)
      const targets = new Set<string>()
      const outputs = this.wholeOutputs.get(sessionId)
      for await (const { parts, role } of gently(read?.turns ?? [])) {
        for (const part of parts) {
          for (const target of targetsIn(part, role)) targets.add(target)
          const ref = part.kind === 'tool' ? (part.output_ref ?? part.call_id) : undefined
          if (ref !== undefined) for (const target of outputs?.get(ref) ?? []) targets.add(target)
        }
      }
      return { paths: resolveTargets(targets, cwd, this.deps.home), ...place }
    } catch (error) {
      console.error('[conversation] mentions failed', sessionId, error)
      return { paths: new Set(), ...place }
    }
  }

  /** As `mentionedPaths`, a few seconds old at the most. */
  recentMentionedPaths(sessionId: string): Promise<MentionedPaths> {
    const known = this.recent.get(sessionId)
    if (known && Date.now() - known.at < RECENT_MS) return known.reading
    const reading = this.mentionedPaths(sessionId)
    this.recent.set(sessionId, { at: Date.now(), reading })
    return reading
  }

  /** Finds something in the conversation's own records, which must have been read for that. */
  private async lookUp(sessionId: string, find: () => Promise<string | null>): Promise<string | null> {
    try {
      return (await this.transcripts.read(sessionId)) ? await find() : null
    } catch (error) {
      console.error('[conversation] record lookup failed', sessionId, error)
      return null
    }
  }
}
