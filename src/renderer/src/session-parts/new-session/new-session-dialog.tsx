/*
 * The form that starts a session: project, machine, what to run, and name. Its own state holds the
 * project, template and name, while useRemotePlace holds all that concerns another machine. On
 * Create or Enter, the parts are put together and passed to onCreate, whose answer decides whether
 * a failure is shown. The dialog never closes itself after success; that is left to its host.
 */
import { Plus } from 'lucide-react'
import { type KeyboardEvent, useRef, useState } from 'react'
import type { AgentKind } from '../../../../shared/agents'
import { agentOfCommand, builtinTemplatesFor } from '../../../../shared/records/builtin-templates'
import type { CustomTemplate, Workspace } from '../../../../shared/records/workspaces'
import type { RemoteSessionRequest } from '../../../../shared/remote/hosts'
import { trimName } from '../../../../shared/text/clean-line'
import { useAgentCliStatus } from '../../model/agent-cli-status'
import { Button } from '../../ui/button'
import type { Choice } from '../../ui/choices'
import { FieldNote, TextField } from '../../ui/field'
import { Dialog, DialogButtons, DialogTitle, FormRow, FormRows } from '../../ui/layers/dialog'
import { Select } from '../../ui/layers/select'
import { AgentLogo } from '../../ui/marks/agent-logo'
import { getTemplateIcon, LogoPicture } from '../marks/template-icon'
import { PLAIN_TERMINAL } from './plain-terminal'
import { RemotePlaceRows, remoteNote, useRemotePlace } from './remote-place'

interface NewSessionDialogProps {
  defaultWorkspaceId: string
  workspaces: readonly Workspace[]
  templates: readonly CustomTemplate[]
  /** What becomes of the session. */
  note: string
  /** An empty name leaves it to the template. Answers whether there is a session now. */
  onCreate(
    workspaceId: string,
    template: CustomTemplate,
    name: string,
    remote?: RemoteSessionRequest,
  ): Promise<boolean>
  onCancel(): void
  /** Asked for when there is no other machine yet; without it, none is offered. */
  onAddHost?(): void
}

/** Starts one session. Its host closes it when there is one. */
export function NewSessionDialog(props: NewSessionDialogProps) {
  const { defaultWorkspaceId, workspaces, templates, note, onCreate, onCancel, onAddHost } = props
  const [workspaceId, setWorkspaceId] = useState(defaultWorkspaceId)
  const [templateId, setTemplateId] = useState(PLAIN_TERMINAL.id)
  const [name, setName] = useState('')
  const [hasFailed, setHasFailed] = useState(false)
  // A ref rather than state, because a second Enter may come before the next render and has to see
  // the change at once.
  const isCreating = useRef(false)
  // The plain terminal comes first, then the built-in templates chosen in view of the custom ones,
  // then the custom ones.
  const choices = [PLAIN_TERMINAL, ...builtinTemplatesFor(templates), ...templates]
  const agents = useAgentCliStatus()
  /** On another machine, nobody knows. */
  const isMissing = (agent: AgentKind | null) =>
    !place.request && agent !== null && agents[agent] === 'missing'
  // isMissing above reads this constant only when it is called, which happens while the choices
  // are built further down, after it is set.
  const place = useRemotePlace()
  const { attached } = place
  // Attaching to a running tmux session starts no command, so the chosen template is set aside but
  // not forgotten: it returns when the attachment is undone. An id that is no longer among the
  // choices also ends at the plain terminal.
  const template = (!attached && choices.find(({ id }) => id === templateId)) || PLAIN_TERMINAL
  const canCreate = workspaceId !== '' && place.isValid

  const create = async () => {
    // Enter in a text field gets here without the button, so its disabled state alone would not
    // hold back an incomplete form.
    if (isCreating.current || !canCreate) return
    isCreating.current = true
    setHasFailed(false)
    try {
      // A typed name wins, then that of the attached tmux session. With a blank field and tmux
      // session "work" the name is "work"; with neither it is empty, which leaves it to the
      // template.
      setHasFailed(
        !(await onCreate(workspaceId, template, trimName(name) || (attached?.name ?? ''), place.request)),
      )
    } catch (error) {
      console.error('[sidebar] a session could not be started:', error)
      setHasFailed(true)
    } finally {
      // Released after a failure too, or the form could not be sent again.
      isCreating.current = false
    }
  }
  // Shared by the name field and the remote folder field. An Enter that ends input-method
  // composition is let through untouched.
  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    event.preventDefault()
    void create()
  }
  // A failure hides the other notes. Otherwise the remote note comes first, and the caller's note
  // is used when the session runs on this machine.
  const footer = hasFailed ? (
    <FieldNote isProblem>Could not start the session. Try again.</FieldNote>
  ) : (
    (remoteNote(place) ?? note)
  )
  return (
    <Dialog label="New session" width={460} onDismiss={onCancel}>
      <DialogTitle>New session</DialogTitle>
      <FormRows>
        <FormRow label="Project" htmlFor="new-session-project">
          <Select
            id="new-session-project"
            label="Project"
            choices={workspaces.map(({ id, name }) => ({ value: id, label: name }))}
            value={workspaceId}
            onChange={setWorkspaceId}
          />
        </FormRow>
        {onAddHost && <RemotePlaceRows place={place} onAddHost={onAddHost} onKeyDown={handleKey} />}
        {!attached && (
          <FormRow label="Run" htmlFor="new-session-run">
            <Select
              id="new-session-run"
              label="Run"
              choices={choices.map(template => templateChoice(template, isMissing))}
              value={template.id}
              onChange={setTemplateId}
            />
          </FormRow>
        )}
        <FormRow label="Name" htmlFor="new-session-name">
          <TextField
            id="new-session-name"
            data-autofocus
            placeholder={attached?.name ?? template.name}
            value={name}
            onChange={event => setName(event.target.value)}
            onKeyDown={handleKey}
          />
        </FormRow>
      </FormRows>
      <DialogButtons note={footer}>
        <Button onClick={onCancel}>Cancel</Button>
        <Button kind="primary" icon={<Plus size={14} />} disabled={!canCreate} onClick={create}>
          Create
        </Button>
      </DialogButtons>
    </Dialog>
  )
}

function templateChoice(
  { id, name, command, logo, icon }: CustomTemplate,
  isMissing: (agent: AgentKind | null) => boolean,
): Choice<string> {
  // The agent is recognised by the command, not by the template's id or name. For the picture a
  // logo goes before the agent's mark, and that before the icon.
  const agent = agentOfCommand(command)
  const Icon = getTemplateIcon(icon)
  const mark = agent ? <AgentLogo agent={agent} size={14} /> : <Icon size={14} />
  return {
    value: id,
    label: name,
    detail: isMissing(agent) ? 'Not installed' : command || undefined,
    icon: logo ? <LogoPicture logo={logo} size={14} /> : mark,
  }
}
