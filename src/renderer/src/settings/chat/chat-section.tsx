/*
 * Draws the chat page from the stored preferences and writes single changes back into them. A
 * control hands its new value to one update function, which merges it into the chat part of the
 * settings, and the new value returns through the props; no preference is held here as state.
 * Quick replies take a detour, so that an untouched default list isn't stored as the person's own.
 * Whether the dictation part shows is asked of the app once, after the first render.
 */
import { useEffect, useState } from 'react'
import { type ChatPreferences, DEFAULT_QUICK_REPLIES } from '../../../../shared/conversation/preferences'
import { Segments } from '../../ui/choices'
import { computerWord, isMac } from '../../ui/mac'
import { Lead, PageTitle, Setting, SwitchSetting, Under } from '../rows'
import type { SectionProps } from '../section'
import { DictationLogSettings } from './dictation-log-settings'
import { QuickReplyEditor } from './quick-reply-editor'
import type { SavedReplies } from './saved-replies'

/**
 * Filled into the note of "Enter sends", so that it names the key of this platform.
 */
const SEND_KEY = isMac ? '⌘Enter' : 'Ctrl+Enter'

/** How chats look and behave. */
export function ChatViewSettings({ settings, change }: SectionProps) {
  // With nothing stored, the comparisons below decide the defaults: "!== false" makes a switch
  // start on, "=== true" makes it start off.
  const chat: ChatPreferences = settings.chat ?? {}
  // Merges into the settings as they are when the change runs, not as they were rendered, so two
  // quick changes don't undo each other. A key given as undefined still overwrites the stored
  // value.
  const update = (patch: ChatPreferences) => change(copy => ({ ...copy, chat: { ...copy.chat, ...patch } }))
  const canDictate = useCanDictate()

  const saveReplies = ({ replies, colors }: SavedReplies) => {
    // Compares text and order: the same replies in another order count as different.
    const isDefault = JSON.stringify(replies) === JSON.stringify(DEFAULT_QUICK_REPLIES)
    // A colour alone doesn't make the list the person's own.
    const isOwn = chat.quickReplies !== undefined || !isDefault
    // Undefined keeps the list on the defaults. Once a list is stored it stays stored, even when
    // it is edited back to the same words. Undefined colours clear the stored ones.
    update({ quickReplyColors: colors && { ...colors }, quickReplies: isOwn ? [...replies] : undefined })
  }
  return (
    <>
      <PageTitle>Chat view</PageTitle>
      <Lead>The Terminal / Chat switch in a Claude Code or Codex session's header.</Lead>
      <SwitchSetting
        name="Enter sends"
        note={`On: Enter sends, Shift+Enter starts a new line. Off: Enter starts a new line and ${SEND_KEY} sends.`}
        checked={chat.enterSends !== false}
        onChange={enterSends => update({ enterSends })}
      />
      <SwitchSetting
        name="Collapse work"
        note="On: tool calls stay folded under one line, even while the agent works, until you open them. A question still opens its block. Off: the running block opens."
        checked={chat.foldWork !== false}
        onChange={foldWork => update({ foldWork })}
      />
      <Setting
        name="Messages from other sessions"
        note="What another session, Autocron or an outside AI typed through the Control API, and the agent's answers to it. Dim: shown faded under «From <session>». Hide: left out of the chat. «Mine» leaves them out either way."
        control={
          <Segments<'dim' | 'hide'>
            label="Messages from other sessions"
            value={chat.otherSessionMessages === 'hide' ? 'hide' : 'dim'}
            choices={[
              { value: 'dim', label: 'Dim' },
              { value: 'hide', label: 'Hide' },
            ]}
            onChange={otherSessionMessages => update({ otherSessionMessages })}
          />
        }
      />
      <SwitchSetting
        name="Keep my last message on top"
        note="Once it has scrolled out of view, your last message stays over the chat. Click it to go back there. A phone follows this until you set it on the phone."
        checked={chat.pinLastMessage === true}
        onChange={pinLastMessage => update({ pinLastMessage })}
      />
      <SwitchSetting
        name="Open files in the app"
        note={`On: a file path in the chat opens in the app's preview. Off: it opens in the ${computerWord}'s default app for that file.`}
        checked={chat.openFilesInApp !== false}
        onChange={openFilesInApp => update({ openFilesInApp })}
      />
      <SwitchSetting
        name="Quick replies"
        note="One-tap replies over the empty message box. Each sends at once; while the agent works, it waits for the turn to end."
        checked={chat.showQuickReplies === true}
        onChange={showQuickReplies => update({ showQuickReplies })}
      />
      {chat.showQuickReplies === true && (
        <Under>
          <QuickReplyEditor
            replies={chat.quickReplies ?? DEFAULT_QUICK_REPLIES}
            colors={chat.quickReplyColors}
            onChange={saveReplies}
          />
        </Under>
      )}
      {canDictate && (
        <DictationLogSettings
          logOn={chat.dictationLog === true}
          audioOn={chat.dictationLog === true && chat.dictationLogAudio === true}
          onChange={update}
        />
      )}
    </>
  )
}

/** Elsewhere than on macOS there is mostly nothing to turn speech into text. */
function useCanDictate(): boolean {
  // A guess for the first render, so that on a Mac the rows don't appear late.
  const [canDictate, setCanDictate] = useState(isMac)
  useEffect(() => {
    // Only 'not_mac' hides the rows; any other reason leaves them. If the call fails, the guess
    // stays.
    window.api.dictationStatus().then(
      ({ reason }) => setCanDictate(reason !== 'not_mac'),
      error => console.error('[Settings] Nobody knows whether dictation works here:', error),
    )
  }, [])
  return canDictate
}
