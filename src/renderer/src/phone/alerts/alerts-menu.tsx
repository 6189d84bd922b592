/*
 * Offers a menu that turns alerts on or off and sends a test, with a line below on how that went.
 * The state is read once on mounting and then replaced by the answer to each change. It picks the
 * icon, the note and which of the two switches is offered.
 */
import { Bell, BellOff, BellRing, Send } from 'lucide-react'
import { useEffect, useState } from 'react'
import { errorWords } from '../../../../shared/text/error-words'
import { MenuItem, MenuNote } from '../../ui/layers/menu'
import { computerWord } from '../../ui/mac'
import { HeadMenu } from '../app/head-menu'
import { type AlertsState, alertsState, disableAlerts, enableAlerts, testAlerts } from './push'

const NOTES: Partial<Record<AlertsState, string>> = {
  unsupported:
    'This browser cannot get alerts. On iPhone: Share → Add to Home Screen, then open Orvane from there (iOS 16.4+).',
  denied: 'Notifications are blocked for this page. Allow them in the phone’s settings.',
}

/** Whether this phone is told of questions and finished turns while the page is closed. */
export function AlertsMenu({ publicKey }: { publicKey: string }) {
  // Null until the first answer: the plain bell is shown, and neither switch is offered yet.
  const [state, setState] = useState<AlertsState | null>(null)
  const [result, setResult] = useState('')
  useEffect(() => {
    alertsState().then(setState, () => setState('unsupported'))
  }, [])
  // The state moves only once the step has answered. If the step throws, the old state and its
  // entry stay for another try, and the result line says why.
  const change = async (next: 'on' | 'off', step: () => Promise<AlertsState>) => {
    setResult(`Turning alerts ${next}…`)
    try {
      setState(await step())
      setResult('')
    } catch (error) {
      setResult(errorWords(error))
    }
  }
  const test = async () => {
    setResult('Sending…')
    // Needs no catch, since `testAlerts` turns its own failures into words.
    setResult(await testAlerts())
  }
  // The crossed bell stands for both denied and unsupported.
  const Icon = state === 'on' ? BellRing : state === 'off' || state === null ? Bell : BellOff
  const note = state && NOTES[state]
  return (
    <HeadMenu title="Alerts" icon={<Icon size={20} />}>
      {note && <MenuNote>{note}</MenuNote>}
      {state === 'off' && (
        <MenuItem
          icon={<BellRing size={18} />}
          stays
          onChoose={() => change('on', () => enableAlerts(publicKey))}
        >
          Turn alerts on
        </MenuItem>
      )}
      {state === 'on' && (
        <MenuItem icon={<BellOff size={18} />} stays onChoose={() => change('off', disableAlerts)}>
          Turn alerts off
        </MenuItem>
      )}
      <MenuItem icon={<Send size={18} />} stays onChoose={test}>
        Send a test alert
      </MenuItem>
      <MenuNote>
        A question or a finished turn. Not while you use the app on the {computerWord}; once a minute per
        session.
      </MenuNote>
      {result && (
        <div role="status">
          <MenuNote>{result}</MenuNote>
        </div>
      )}
    </HeadMenu>
  )
}
