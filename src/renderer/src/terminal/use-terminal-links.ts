/*
 * Connects the links in a terminal's output with what opens them. Each kind has its own effect, so
 * a changed setting replaces only the detectors that depend on it. The effect events read the
 * latest callback and schemes when a link is clicked, so neither has to be a dependency.
 */
import type { Terminal } from '@xterm/xterm'
import { useEffect, useEffectEvent } from 'react'
import { buildLinkSchemeRegex } from '../../../shared/link-schemes'
import { SESSION_LINK_PROTOCOL, SESSION_LINK_REGEX } from '../../../shared/organisation/session-links'
import { detectLinks, handleHyperlinks, openLinkExternally } from './links'
import { registerFilePathLinks } from './paths/path-links'
import type { TerminalViewProps } from './terminal-view'

type LinkProps = Pick<
  TerminalViewProps,
  'id' | 'cwd' | 'remoteHost' | 'fileLinksEnabled' | 'linkSchemes' | 'onSessionLink'
>

/** What can be clicked in a terminal's output. */
export function useTerminalLinks(
  terminal: Terminal | undefined,
  { id, cwd, remoteHost, fileLinksEnabled = true, linkSchemes, onSessionLink }: LinkProps,
): void {
  const openExternally = useEffectEvent((uri: string) => openLinkExternally(uri, linkSchemes))
  const openSession = useEffectEvent((link: string) => onSessionLink?.(link))
  // A boolean, so that a callback made anew on each render doesn't register the links again.
  const findsSessions = onSessionLink !== undefined
  const findsFiles = fileLinksEnabled && !remoteHost
  // The source is text, which dependencies compare by value: an equal pattern in another object
  // changes nothing.
  const ownSchemes = buildLinkSchemeRegex(linkSchemes)?.source

  useEffect(() => {
    if (!terminal) return
    handleHyperlinks(terminal, uri => {
      // Without `onSessionLink`, such a link does nothing; it never goes to `openExternally`.
      if (uri.startsWith(SESSION_LINK_PROTOCOL)) openSession(uri)
      else openExternally(uri)
    })
    const links = detectLinks(terminal, uri => openExternally(uri))
    return () => links.dispose()
  }, [terminal])

  useEffect(() => {
    if (!terminal || !findsFiles) return
    const links = registerFilePathLinks(terminal, { sessionId: id, cwd })
    return () => links.dispose()
  }, [terminal, id, cwd, findsFiles])

  useEffect(() => {
    if (!terminal || !findsSessions) return
    const links = detectLinks(terminal, uri => openSession(uri), SESSION_LINK_REGEX)
    return () => links.dispose()
  }, [terminal, findsSessions])

  useEffect(() => {
    if (!terminal || !ownSchemes) return
    // A source carries no flags, so case has to be ignored here again.
    const links = detectLinks(terminal, uri => openExternally(uri), new RegExp(ownSchemes, 'i'))
    return () => links.dispose()
  }, [terminal, ownSchemes])
}
