/*
 * Keeps the choices made on this phone in a store that is filled from local storage at load and
 * written back on each change. Two of them can be null, which means that nothing was chosen here
 * and the Mac's value counts. The last function settles that, laying the phone's choices over what
 * the Mac reports.
 */
import { create } from 'zustand'
import type { ChatPreferences } from '../../../../shared/conversation/preferences'
import type { PhoneMeResponse } from '../../../../shared/phone/api'
import { readStorage, writeStorage } from '../../ui/local-storage'

/** What this phone does its own way. Null: as on the Mac. */
export interface PhoneChatSettings {
  returnSends: boolean
  quickReplies: boolean | null
  pinLastMessage: boolean | null
  /** The notices from other sessions in the page; alerts are something else. */
  alerts: boolean
}

const STORAGE_KEY = 'phone-chat-settings'

export const usePhoneChatSettings = create<PhoneChatSettings>(() => parseSettings(readStorage(STORAGE_KEY)))

export function parseSettings(stored: string | null): PhoneChatSettings {
  const record = parse(stored)
  return {
    returnSends: record['returnSends'] === true,
    // An older record has "quickReplies", where false may mean that nobody chose.
    quickReplies: choiceOf(record['quickRepliesChoice']) ?? (record['quickReplies'] === true ? true : null),
    pinLastMessage: choiceOf(record['pinLastMessage']),
    alerts: record['alerts'] !== false,
  }
}

function choiceOf(value: unknown): boolean | null {
  // Anything but a real boolean counts as no choice: 'yes' becomes null, not true.
  return typeof value === 'boolean' ? value : null
}

function parse(stored: string | null): Readonly<Record<string, unknown>> {
  try {
    // Two cases end in an empty record here: nothing stored, and the stored text "null", which
    // parses without an error.
    return JSON.parse(stored ?? '{}') ?? {}
  } catch {
    return {}
  }
}

export function setPhoneChatSetting<Key extends keyof PhoneChatSettings>(
  key: Key,
  value: PhoneChatSettings[Key],
): void {
  // The store changes first, since the record below is built from its new state.
  usePhoneChatSettings.setState({ [key]: value })
  const { returnSends, pinLastMessage, alerts, quickReplies } = usePhoneChatSettings.getState()
  // The choice for quick replies goes under its own name, so a false read back later is a real
  // choice. A null stays null when it is read again.
  const record = { returnSends, pinLastMessage, alerts, quickRepliesChoice: quickReplies }
  writeStorage(STORAGE_KEY, JSON.stringify(record))
}

export type MeWithAccess = Extract<PhoneMeResponse, { access: 'full' }>

/** The phone's own choices over those of the Mac. */
export function chatPreferences(
  me: MeWithAccess,
  own: PhoneChatSettings,
): ChatPreferences & { showQuickReplies: boolean; pinLastMessage: boolean } {
  return {
    returnSendsOnTouch: own.returnSends,
    showQuickReplies: own.quickReplies ?? me.quickRepliesSet === true,
    quickReplies: me.quickReplies ?? [],
    ...(me.quickReplyColors && { quickReplyColors: me.quickReplyColors }),
    pinLastMessage: own.pinLastMessage ?? me.pinLastMessage === true,
    foldWork: me.foldWork !== false,
    otherSessionMessages: me.otherSessionMessages ?? 'dim',
  }
}
