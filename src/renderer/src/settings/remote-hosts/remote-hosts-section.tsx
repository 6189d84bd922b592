/*
 * Draws the settings page for remote hosts: the list with a row each, the form for a new one, and
 * the aliases that can be imported from the ssh configuration. One state, `adding`, rules the
 * form: Add host sets it to an empty text, an alias button to that alias, and closing it to null.
 * The saved list comes from a hook and is not changed here; when it changes, the aliases are read
 * again.
 */
import { Plus } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useRemoteHosts } from '../../model/remote-hosts'
import { Button } from '../../ui/button'
import { Entries } from '../entry'
import { BlockTitle, Lead, PageTitle } from '../rows'
import { RemoteHostForm } from './remote-host-form'
import { RemoteHostRow } from './remote-host-row'
import styles from './remote-hosts.module.css'

/** The machines that sessions can run on. Each change is in force at once. */
export function RemoteHostsSection() {
  // May have no value yet. The note about an empty list asks for a length of exactly 0, so it does
  // not show before the hosts are there.
  const hosts = useRemoteHosts()
  // Takes the hosts only as a signal to read again, not for their content.
  const aliases = useImportableAliases(hosts)
  /** What the form for a new host starts from: an alias, or nothing. Null once it is closed again. */
  const [adding, setAdding] = useState<string | null>()
  // Null and not undefined, the value before any form was opened: Add host takes the focus only
  // for null, so the focus comes back after closing but is not taken when the page opens.
  const close = () => setAdding(null)

  // An empty text is a valid start for the form, so the checks below compare with null instead of
  // testing for truth. The alias is also the key of the form: choosing another one while it is
  // open mounts a new form, as the old one would keep its first values.
  return (
    <>
      <PageTitle>Remote hosts</PageTitle>
      <Lead>
        Machines a new session can run on over ssh (New session › Where). The session runs inside tmux there,
        so it survives a dropped connection. Turning a host off or deleting it only stops new sessions —
        sessions already open on it keep running. Changes here are saved at once.
      </Lead>
      <BlockTitle
        action={
          adding == null && (
            <Button
              kind="quiet"
              size="small"
              icon={<Plus size={14} />}
              autoFocus={adding === null}
              onClick={() => setAdding('')}
            >
              Add host
            </Button>
          )
        }
      >
        Hosts
      </BlockTitle>
      {adding != null && (
        <RemoteHostForm
          key={adding}
          alias={adding}
          onSave={input => window.api.addRemoteHost(input)}
          onClose={close}
        />
      )}
      {hosts?.length === 0 && adding == null && (
        <p className={styles.text}>No hosts yet. Add one, or import an alias from your ssh config below.</p>
      )}
      <Entries>
        {hosts?.map(host => (
          <RemoteHostRow key={host.id} host={host} />
        ))}
      </Entries>
      <BlockTitle>Claude account</BlockTitle>
      <p className={styles.text}>
        Over ssh a Mac's keychain is locked, so Claude there logs in with a setup token. Make one with{' '}
        <code>claude setup-token</code> and save it on the host as{' '}
        <code>{'~/.config/orvane-tokens/token-<name>'}</code> (mode 600). With «Follow oxsw» the name is the
        ostrel alias. The token stays on the host — the app keeps only the name. An account applies to
        sessions started after it is set; open sessions keep theirs.
      </p>
      {aliases.length > 0 && (
        <>
          <BlockTitle>Import from ssh config</BlockTitle>
          <p className={styles.text}>
            Aliases in ~/.ssh/config that are not in the list. The file is only read.
          </p>
          <div className={styles.aliases}>
            {aliases.map(alias => (
              <Button
                key={alias}
                size="small"
                className={styles.mono}
                icon={<Plus size={14} />}
                onClick={() => setAdding(alias)}
              >
                {alias}
              </Button>
            ))}
          </div>
        </>
      )}
    </>
  )
}

/** Read again with each change of the list, which may have taken some of them. */
function useImportableAliases(hosts: unknown): readonly string[] {
  // Empty until the first answer, which leaves the import block out altogether.
  const [aliases, setAliases] = useState<readonly string[]>([])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the main process compares them with the hosts
  useEffect(() => {
    // Belongs to this run of the effect alone. When the hosts change or the page goes, the cleanup
    // clears it, and a late answer for the older list cannot overwrite a newer one.
    let isWanted = true
    // If reading fails, the aliases stay as they last were and the page shows no error; it is only
    // logged.
    window.api.listSshHosts().then(
      answer => isWanted && setAliases(answer),
      error => console.error('[remote] the ssh configuration could not be read:', error),
    )
    return () => {
      isWanted = false
    }
  }, [hosts])
  return aliases
}
