/*
 * Switches the local control server on and off, sets its port and folder, and shows what a client
 * needs to connect. The server's state is read once on opening and afterwards replaced by the
 * answer to each request. All requests go through `ask`, which locks the controls and keeps the
 * error for display; settings reach the page through `noteStored` only after they were stored.
 * Text fields hold what is typed until it is committed, and are built anew when the stored value
 * changes.
 */
import { Eye, EyeOff, RefreshCw } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { ControlApiState } from '../../../../shared/control-api/state'
import {
  type ControlApiSettings as ControlApiConfig,
  DEFAULT_CONTROL_API,
} from '../../../../shared/records/settings'
import { storeAtOnce } from '../../model/edits/settings'
import { Button, IconButton } from '../../ui/button'
import { CopyButton } from '../../ui/copy-button'
import { TextField } from '../../ui/field'
import { Spinner } from '../../ui/measures'
import { BlockTitle, Lead, Remark, Setting, StatusLine, SwitchSetting, Tip } from '../rows'
import type { SectionProps } from '../section'
import styles from './agents-section.module.css'

/**
 * The lowest port offered; those below 1024 are the system ports. The range is given to the input
 * and checked again on commit, because `min` and `max` don't stop anyone from typing another
 * number.
 */
const MIN_PORT = 1024
const MAX_PORT = 65_535
/**
 * Upper limit for the dots in place of a hidden token: 64 characters show 32 dots, 10 characters
 * show 10.
 */
const MAX_DOTS = 32

/** Lets agents and scripts work with the sessions. What is changed here is in force at once. */
export function ControlApiSettings({ settings, noteStored }: SectionProps) {
  // A missing record or key falls back to its default, so `current` is complete and can be sent
  // whole.
  const current = { ...DEFAULT_CONTROL_API, ...settings.controlApi }
  // Null until the first answer, and still null if that read fails. The parts below must cope with
  // that.
  const [server, setServer] = useState<ControlApiState | null>(null)
  const [isBusy, setIsBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)

  useEffect(() => {
    window.api
      .getControlApiState()
      .then(setServer)
      .catch(error => console.error('Failed to read Control API state:', error))
  }, [])

  // Runs one request that answers with the server's new state. It never rejects: a failure becomes
  // the `problem` text and `false`, so callers look at the result instead of catching. The
  // previous server state stays on a failure.
  const ask = async (send: () => Promise<ControlApiState>) => {
    setIsBusy(true)
    setProblem(null)
    try {
      setServer(await send())
      return true
    } catch (error) {
      console.error('[Settings] The control API could not be changed:', error)
      setProblem(`This could not be changed: ${(error as Error).message}`)
      return false
    } finally {
      setIsBusy(false)
    }
  }
  // Sends the complete settings with one part replaced, then tells the page. When the request
  // fails the page isn't told, so the switch keeps its old position.
  const change = async (part: Partial<ControlApiConfig>) => {
    const controlApi = { ...current, ...part }
    const isStored = await ask(() => storeAtOnce({ controlApi }, () => window.api.setControlApi(controlApi)))
    if (isStored) noteStored({ controlApi })
  }

  return (
    <>
      <BlockTitle>AI Control API</BlockTitle>
      <Lead>
        Let an AI (Claude Code, Codex, scripts) open sessions here, run your templates, type prompts and read
        the results — in terminals you can watch and step into. Sessions it works in are shown in green.
      </Lead>
      <SwitchSetting
        name="Enable AI Control API"
        note="Local only (127.0.0.1) and token-protected. While enabled, the AI can read, type into and close every session in this app, including the ones you opened."
        checked={current.enabled}
        disabled={isBusy}
        mark={isBusy && <Spinner label="Changing" />}
        onChange={enabled => change({ enabled })}
      >
        {problem && <StatusLine tone="wrong">{problem}</StatusLine>}
        {current.enabled && server && <ServerStatus server={server} />}
      </SwitchSetting>
      {current.enabled && (
        <>
          <Setting
            name="Port"
            note="Changing it means re-running the connect command below."
            control={
              <CommittedField
                key={current.port}
                label="Port"
                type="number"
                min={MIN_PORT}
                max={MAX_PORT}
                width={88}
                value={String(current.port)}
                disabled={isBusy}
                accepts={text => Number.isInteger(Number(text)) && +text >= MIN_PORT && +text <= MAX_PORT}
                onCommit={text => change({ port: Number(text) })}
              />
            }
          />
          <Setting
            name="Sidebar folder for AI workspaces"
            note="Folders the AI opens that are not registered yet go here (created on first use). Leave empty for the top level. Folders you already registered stay where they are."
            control={
              <CommittedField
                key={current.aiFolderName}
                label="Sidebar folder for AI workspaces"
                placeholder="Top level"
                width={136}
                value={current.aiFolderName}
                disabled={isBusy}
                onCommit={aiFolderName => change({ aiFolderName })}
              />
            }
          />
          <Access
            server={server}
            port={current.port}
            isBusy={isBusy}
            onRegenerate={() => ask(() => window.api.regenerateControlApiToken())}
          />
          <Tip>
            Ask your AI something like "open a claude-code session in ~/project and have it fix the failing
            test". A green session is one the AI has used; turn this switch off to end its access.
          </Tip>
        </>
      )}
    </>
  )
}

/**
 * An error comes before the running state. A server that is neither failed nor running gives
 * `false`, which React draws as nothing.
 */
function ServerStatus({ server }: { server: ControlApiState }) {
  if (server.error) return <StatusLine tone="wrong">{server.error}</StatusLine>
  return server.running && <StatusLine tone="good">Listening on {server.url}</StatusLine>
}

/**
 * `size` and `value` are left out of the input's own props because the field sets them itself.
 * Whatever else is passed goes on to the input.
 */
interface CommittedFieldProps extends Omit<React.ComponentProps<'input'>, 'size' | 'value'> {
  label: string
  value: string
  width: number
  /**
   * Gets the trimmed text. Without this function every text is accepted.
   */
  accepts?(text: string): boolean
  /**
   * Must not reject: the field waits for it before it takes another commit. `change` meets this
   * because `ask` catches failed requests.
   */
  onCommit(text: string): Promise<void>
}

/** Its text counts once the person is done with it: on Enter, or when the keyboard goes elsewhere. */
function CommittedField({ label, value, width, accepts, onCommit, ...input }: CommittedFieldProps) {
  // `value` is only the starting text; a later one is not taken over by itself. That is why
  // callers use the stored value as `key`, which mounts a new field once it changes.
  const [typed, setTyped] = useState(value)
  // A ref and not state, because it must hold at once: Enter can be followed by a blur before the
  // next render, and both call `commit`.
  const isCommitting = useRef(false)
  const commit = async () => {
    const text = typed.trim()
    // Compares with `false` so that a missing `accepts`, which gives undefined, lets the text
    // pass. For the port, "80" is out of range and an empty text counts as 0, so both go back to
    // the stored value.
    if (accepts?.(text) === false) return setTyped(value)
    // Leaving the field untouched, or with only spaces added around it, sends nothing.
    if (text === value || isCommitting.current) return
    isCommitting.current = true
    // If storing fails, `value` and with it the key stay the same, so the typed text remains and
    // can be committed again.
    await onCommit(text)
    isCommitting.current = false
  }
  return (
    <TextField
      size="small"
      aria-label={label}
      style={{ width, fontVariantNumeric: 'tabular-nums' }}
      value={typed}
      onChange={event => setTyped(event.target.value)}
      onBlur={commit}
      onKeyDown={event => event.key === 'Enter' && !event.nativeEvent.isComposing && commit()}
      {...input}
    />
  )
}

/** The token isn't in it: every account on the computer can read what programs are started with. */
function connectCommand(url: string, headersScript: string): string {
  // A path of plain characters stays as it is; one with a space, say, is put in quotes within the
  // value, so that it still reads as one word when the helper is run.
  const headersHelper = /^[\w./-]+$/.test(headersScript) ? headersScript : quoted(headersScript)
  const server = JSON.stringify({ type: 'http', url, headersHelper })
  // The JSON is quoted a second time for the terminal in which the command is pasted. Quotes
  // already inside it are escaped by `quoted`: it's becomes 'it'\''s'.
  return `claude mcp add-json --scope user orvane ${quoted(server)}`
}

/** As one word of a shell command. */
const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`

/**
 * `server` may be null while its state is unknown; `port` then serves to build the address.
 */
interface AccessProps {
  server: ControlApiState | null
  port: number
  isBusy: boolean
  onRegenerate(): void
}

/** What a client needs to be let in. */
function Access({ server, port, isBusy, onRegenerate }: AccessProps) {
  const [isShown, setIsShown] = useState(false)
  // Empty without a server state. The copy button is then disabled, and a no-break space takes the
  // place of the token so that the line keeps its height.
  const token = server?.token ?? ''
  const address = server?.mcpUrl ?? `http://127.0.0.1:${port}/mcp`
  // Stays null without a server state, because the path of the headers script comes from there;
  // nothing is shown or copied then.
  const command = server && connectCommand(address, server.headersScript)
  return (
    <>
      <Setting
        name="Token"
        isBeside
        control={
          <span className={styles.actions}>
            <IconButton
              size="small"
              title={isShown ? 'Hide token' : 'Show token'}
              aria-pressed={isShown}
              onClick={() => setIsShown(!isShown)}
            >
              {isShown ? <EyeOff size={14} /> : <Eye size={14} />}
            </IconButton>
            <CopyButton kind="quiet" label="Copy token" value={token} disabled={!token} />
            <Button
              kind="quiet"
              size="small"
              icon={<RefreshCw size={14} />}
              title="Issue a new token. Clients using the old one stop working."
              disabled={isBusy}
              onClick={onRegenerate}
            >
              Regenerate
            </Button>
          </span>
        }
      >
        <p className={styles.secret} data-hidden={!isShown}>
          {(isShown ? token : '•'.repeat(Math.min(token.length, MAX_DOTS))) || '\u00a0'}
        </p>
      </Setting>
      <Setting
        name="Connect Claude Code (MCP)"
        note="Run once in a terminal. Claude Code then gets tools like open_session, send_input and wait_for_idle."
        isBeside
        control={
          <span className={styles.actions}>
            <CopyButton kind="quiet" label="Copy command" value={command ?? ''} disabled={!command} />
          </span>
        }
      >
        <p className={styles.secret}>{command}</p>
      </Setting>
      {server?.discoveryPath && (
        <Remark>
          Scripts can read the URL and token from <code>{server.discoveryPath}</code> (owner-only, removed
          when the app quits).
        </Remark>
      )}
    </>
  )
}
