/*
 * Shows one switch for each setting of the phone in a menu of the page's head. Two states come
 * straight from the settings store and two come in as props. A change goes to the store, which
 * also saves it, and the new state comes back by rendering.
 */
import { SlidersHorizontal } from 'lucide-react'
import { Switch } from '../../ui/choices'
import { computerWord } from '../../ui/mac'
import { HeadMenu } from '../app/head-menu'
import { setPhoneChatSetting, usePhoneChatSettings } from './phone-chat-settings'
import styles from './settings-menu.module.css'

interface PhoneSettingsMenuProps {
  /** Those that were set on the Mac. */
  quickReplies: readonly string[]
  /**
   * The two states below arrive as plain booleans. In the store they may be null, which a switch
   * couldn't show.
   */
  quickRepliesOn: boolean
  pinLastOn: boolean
}

/** What this phone does its own way. */
export function PhoneSettingsMenu({ quickReplies, quickRepliesOn, pinLastOn }: PhoneSettingsMenuProps) {
  const { returnSends, alerts } = usePhoneChatSettings()
  // The replies themselves appear in the note, so one sees what the switch would bring up.
  const replies = quickReplies.length > 0 ? quickReplies.join(' · ') : 'None set'
  // Each key names a field of the store. With "as const" the keys stay literal types, which the
  // setter needs to accept them. Flipping a switch stores true or false, so a setting that
  // followed the Mac is a choice of this phone from then on.
  const switches = [
    {
      key: 'returnSends',
      label: 'Return sends the message',
      note: 'Off: Return starts a new line and the arrow sends.',
      isOn: returnSends,
    },
    {
      key: 'quickReplies',
      label: 'Quick replies over the chat box',
      note: `${replies} — edit them on the ${computerWord}: Settings › Chat.`,
      isOn: quickRepliesOn,
    },
    {
      key: 'pinLastMessage',
      label: 'Keep my last message on top',
      note: 'Once it has scrolled away. Tap it to go back there.',
      isOn: pinLastOn,
    },
    {
      key: 'alerts',
      label: 'Notices from other sessions',
      note: 'The banner and the number on ☰. Off: only the session dots stay.',
      isOn: alerts,
    },
  ] as const
  return (
    <HeadMenu
      title="Phone settings"
      heading="This phone"
      hint="Settings for this phone"
      icon={<SlidersHorizontal size={20} />}
    >
      {switches.map(({ key, label, note, isOn }) => (
        <label key={key} htmlFor={`phone-${key}`} className={styles.row}>
          <span>{label}</span>
          <Switch
            id={`phone-${key}`}
            role="menuitemcheckbox"
            aria-label={label}
            checked={isOn}
            onChange={next => setPhoneChatSetting(key, next)}
          />
          <small>{note}</small>
        </label>
      ))}
    </HeadMenu>
  )
}
