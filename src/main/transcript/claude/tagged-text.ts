import { stripTerminalControls } from '../../../shared/text/terminal-controls'
import { beginning } from '../../beginning'

/** What a command printed on one of its two outputs. */
interface TaggedStream {
  stream: 'stdout' | 'stderr'
  text: string
}

/** UTF-16 code units of a notice or of a shell command's output that a turn holds. */
const LOCAL_COMMAND_MAX_CHARS = 4_000

export function capNotice(text: string): string {
  return text.length > LOCAL_COMMAND_MAX_CHARS ? `${beginning(text, LOCAL_COMMAND_MAX_CHARS)}…` : text
}

/**
 * The outputs that Claude Code wrapped in tags, in their order. Null when the content is anything but such
 * elements one after another: then it is somebody's words.
 */
export function taggedStreams(content: unknown, tag: 'local-command' | 'bash'): TaggedStream[] | null {
  if (typeof content !== 'string') return null
  if (tag === 'bash') return bashStreams(content)

  const openers = [`<${tag}-stdout>`, `<${tag}-stderr>`] as const
  const streams: TaggedStream[] = []
  let at = afterSpace(content, 0)
  while (at < content.length) {
    const which = openers.findIndex(opener => content.startsWith(opener, at))
    const opener = openers[which]
    if (opener === undefined) return null
    const start = at + opener.length
    const closer = opener.replace('<', '</')

    // The output may itself hold the closing tag: only one that something proper follows ends the element.
    let end = content.indexOf(closer, start)
    while (end >= 0) {
      at = afterSpace(content, end + closer.length)
      if (at === content.length || openers.some(next => content.startsWith(next, at))) break
      end = content.indexOf(closer, end + 1)
    }
    if (end < 0) return null
    streams.push({
      stream: which === 0 ? 'stdout' : 'stderr',
      text: stripTerminalControls(content.slice(start, end)),
    })
  }
  return streams
}

const BASH_BOUNDARY = /<\/bash-stdout>\s*<bash-stderr>/g

/** The shell escape's output. It isn't escaped either, so it is read from its outer tags inwards. */
export function bashStreams(content: string): TaggedStream[] | null {
  const text = content.trim()
  const both = between(text, '<bash-stdout>', '</bash-stderr>')
  if (both !== null) {
    const [boundary, second] = both.matchAll(BASH_BOUNDARY)
    if (!boundary) return null
    if (second) return [bashStream('stdout', both)]
    return [
      bashStream('stdout', both.slice(0, boundary.index)),
      bashStream('stderr', both.slice(boundary.index + boundary[0].length)),
    ]
  }
  const stdout = between(text, '<bash-stdout>', '</bash-stdout>')
  if (stdout !== null) return [bashStream('stdout', stdout)]
  const stderr = between(text, '<bash-stderr>', '</bash-stderr>')
  return stderr === null ? null : [bashStream('stderr', stderr)]
}

function bashStream(stream: TaggedStream['stream'], text: string): TaggedStream {
  return { stream, text: stripTerminalControls(text).trimEnd() }
}

/** What stands between the tags with which a text begins and ends, or null when it doesn't. */
export function between(text: string, opener: string, closer: string): string | null {
  if (text.length < opener.length + closer.length) return null
  if (!text.startsWith(opener) || !text.endsWith(closer)) return null
  return text.slice(opener.length, -closer.length)
}

/** Everything that a command run by Claude Code itself printed, as the chat shows it. */
export function localCommandOutput(content: unknown): string {
  const texts = taggedStreams(content, 'local-command')?.map(({ text }) => text.trim()) ?? []
  return capNotice(texts.filter(text => text !== '').join('\n'))
}

/** The standard output alone; null when the content is no command output. */
export function localCommandStdout(content: unknown): string | null {
  const streams = taggedStreams(content, 'local-command')
  if (!streams) return null
  return streams
    .filter(({ stream }) => stream === 'stdout')
    .map(({ text }) => text.trim())
    .join('\n')
}

const PASTE_OPENER = /<pasted_content id="([^"\r\n]*)">\r?\n/g
const PASTE_CLOSER = /\r?\n<\/pasted_content id="([^"\r\n]*)">/g
const PASTE_ID = /^[A-Za-z0-9_-]{1,64}$/

/** A prompt without the tags that Claude Code puts around pasted blocks. */
export function unwrapPastes(text: string): string {
  if (!text.includes('<pasted_content id="')) return text
  const openers = new RegExp(PASTE_OPENER)
  const closers = new RegExp(PASTE_CLOSER)
  let unwrapped = ''
  let from = 0
  for (let opener = openers.exec(text); opener; opener = openers.exec(text)) {
    closers.lastIndex = openers.lastIndex
    const closer = closers.exec(text)
    if (!closer) break
    if (opener[1] === closer[1] && PASTE_ID.test(closer[1]!)) {
      unwrapped += text.slice(from, opener.index) + text.slice(openers.lastIndex, closer.index)
      from = closers.lastIndex
    }
    openers.lastIndex = closers.lastIndex
  }
  return from === 0 ? text : trimLineFeeds(unwrapped + text.slice(from))
}

export function trimLineFeeds(text: string): string {
  let start = 0
  let end = text.length
  while (start < end && text[start] === '\n') start++
  while (end > start && text[end - 1] === '\n') end--
  return text.slice(start, end)
}

function afterSpace(text: string, at: number): number {
  while (at < text.length && /\s/.test(text[at]!)) at++
  return at
}
