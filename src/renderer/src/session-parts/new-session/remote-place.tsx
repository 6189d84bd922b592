/*
 * Holds and draws the part of the form that says where a new session runs. useRemotePlace combines
 * the known hosts, the chosen host, a folder and the host's tmux sessions into one object,
 * including the request to send. RemotePlaceRows draws that object and reports changes back
 * through its functions, and remoteNote puts the choice into a sentence. The host is looked up
 * anew in each render, so the request follows changes to the host list.
 */
import { type KeyboardEvent, useEffect, useState } from 'react'
import { isValidRemoteCwd, offeredHosts, type RemoteSessionRequest } from '../../../../shared/remote/hosts'
import type { RemoteTmuxListing, RemoteTmuxSession } from '../../../../shared/remote/tmux'
import { useRemoteHosts } from '../../model/remote-hosts'
import { Button } from '../../ui/button'
import { TextField } from '../../ui/field'
import { FormRow } from '../../ui/layers/dialog'
import { Select } from '../../ui/layers/select'
import { computerWord } from '../../ui/mac'
import styles from './remote-place.module.css'

/**
 * The choice that stands for this machine, and the one selected at first.
 */
const HERE = ''

/** Where a new session is to run, as it is being chosen. */
export function useRemotePlace() {
  const hosts = useRemoteHosts()
  // While the hosts are still unknown this is an empty list; isKnown below tells that apart from
  // having no hosts.
  const offered = offeredHosts(hosts ?? [])
  const [hostId, setHostId] = useState(HERE)
  const [folder, setFolder] = useState('')
  // One that was turned off or removed meanwhile is no place any more.
  const host = offered.find(({ id }) => id === hostId)
  const { listing, attached, attach } = useTmuxSessions(host?.destination)

  const chooseHost = (id: string) => {
    setHostId(id)
    // A folder belongs to one machine, so changing the host replaces whatever was typed with the
    // new host's default, or with nothing.
    setFolder(offered.find(host => host.id === id)?.defaultCwd ?? '')
  }
  const cwd = folder.trim()
  // Undefined means this machine. An attached session sends its socket and name but no folder,
  // since it runs somewhere already. Otherwise " /srv " is sent as /srv, and a blank folder is
  // left out.
  const request: RemoteSessionRequest | undefined = host && {
    hostId: host.id,
    ...(attached && { tmux: { socket: attached.socket, name: attached.name } }),
    ...(!attached && cwd && { cwd }),
  }
  return {
    isKnown: hosts !== null,
    offered,
    host,
    chooseHost,
    folder,
    setFolder,
    listing,
    attached,
    attach,
    request,
    isValid: !host || isValidRemoteCwd(folder),
  }
}

export type RemotePlace = ReturnType<typeof useRemotePlace>

/** What runs on the host already, and which of it the session is to show. */
function useTmuxSessions(destination: string | undefined) {
  // Both the answer and the choice carry the destination they were made for, so those of a
  // previous host can be recognised and ignored.
  const [answer, setAnswer] = useState<{ of: string; listing: RemoteTmuxListing } | null>(null)
  const [choice, setChoice] = useState<{ of: string; key: string } | null>(null)
  useEffect(() => {
    if (destination === undefined) return
    // Cleared by the cleanup below when the host changes or the form goes, so a slow answer from
    // an earlier host can't replace a newer one.
    let isWanted = true
    setAnswer(null)
    window.api
      .listRemoteTmuxSessions(destination)
      .catch((): RemoteTmuxListing => ({ sessions: [], error: `Could not reach ${destination}` }))
      .then(listing => isWanted && setAnswer({ of: destination, listing }))
    return () => {
      isWanted = false
    }
  }, [destination])
  // The render right after a change of host still holds the old answer, because effects run later.
  // This comparison turns it into null, which the form shows as still looking.
  const listing = answer && answer.of === destination ? answer.listing : null
  const key = choice?.of === destination ? choice?.key : undefined
  // The key is matched against the current listing, so a choice that isn't in it attaches nothing.
  // The "New session" entry works the same way, as its empty value matches no key.
  return {
    listing,
    attached: listing?.sessions.find(session => keyOf(session) === key),
    attach: (key: string) => setChoice(destination === undefined ? null : { of: destination, key }),
  }
}

/**
 * The name alone isn't enough, since two sockets can each have a session of that name:
 * default:work differs from other:work.
 */
const keyOf = ({ socket, name }: RemoteTmuxSession) => `${socket}:${name}`

interface RemotePlaceRowsProps {
  place: RemotePlace
  onAddHost(): void
  onKeyDown(event: KeyboardEvent): void
}

/** The rows of the form that say where: the machine, what it shows there, and its folder. */
export function RemotePlaceRows({ place, onAddHost, onKeyDown }: RemotePlaceRowsProps) {
  const { isKnown, offered, host, listing, attached } = place
  const here = `This ${computerWord}`
  // Nothing is drawn until the hosts are known, so the offer to add one doesn't flash up for
  // somebody who has some.
  if (!isKnown) return null
  if (offered.length === 0) {
    return (
      <FormRow label="Where" htmlFor="new-session-where">
        <div className={styles.none}>
          {here} ·
          <Button id="new-session-where" kind="quiet" size="small" onClick={onAddHost}>
            Add a remote host…
          </Button>
        </div>
      </FormRow>
    )
  }
  // The session row needs a host, and the folder row also needs that nothing is attached. A failed
  // listing still offers "New session", with the error as the row's tooltip.
  return (
    <>
      <FormRow label="Where" htmlFor="new-session-where">
        <Select
          id="new-session-where"
          label="Where"
          choices={[
            { value: HERE, label: here },
            ...offered.map(({ id, name }) => ({ value: id, label: `${name} (ssh)` })),
          ]}
          value={host?.id ?? HERE}
          onChange={place.chooseHost}
        />
      </FormRow>
      {host && (
        <FormRow label="Session" htmlFor="new-session-tmux">
          <div title={listing?.error}>
            <Select
              id="new-session-tmux"
              label="Session"
              choices={[
                { value: '', label: listing ? 'New session' : 'New session (looking for running ones…)' },
                ...(listing?.sessions ?? []).map(session => ({
                  value: keyOf(session),
                  label: attachLabel(session),
                })),
              ]}
              value={attached ? keyOf(attached) : ''}
              onChange={place.attach}
            />
          </div>
        </FormRow>
      )}
      {host && !attached && (
        <FormRow label="Folder on host" htmlFor="new-session-folder">
          <TextField
            id="new-session-folder"
            className={styles.folder}
            placeholder="~"
            value={place.folder}
            onChange={event => place.setFolder(event.target.value)}
            onKeyDown={onKeyDown}
          />
        </FormRow>
      )}
    </>
  )
}

/**
 * Here attached is a number that comes with the tmux session, not the chosen session as elsewhere:
 * above zero, the label adds "in use there".
 */
function attachLabel({ socket, name, attached }: RemoteTmuxSession): string {
  const whose = socket === 'default' ? '(your tmux)' : '(left by Orvane)'
  return `Attach: ${name} ${whose}${attached > 0 ? ' · in use there' : ''}`
}

/** What becomes of the session, and of what it shows. */
export function remoteNote({ host, attached }: RemotePlace): string | null {
  // Null lets the dialog fall back to its own note.
  if (!host) return null
  if (!attached) return `Runs on ${host.name} over ssh, inside tmux when the host has it.`
  // The socket decides what ending does: a session on the default one is only detached, one on any
  // other socket is stopped on the host.
  const end =
    attached.socket === 'default' ? 'only detaches — your tmux session keeps running' : 'stops it there'
  return `Shows ${attached.name} on ${host.name}. Ending this session ${end}.`
}
