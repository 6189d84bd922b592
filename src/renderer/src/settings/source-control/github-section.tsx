/*
 * Asks Git for the user name and email set on this machine and shows the result. It does so once
 * when the page appears and again at the press of the button. What is found also goes into the
 * edited settings, so it is stored only if the dialog saves.
 */
import { CircleAlert, CircleCheck } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { Button } from '../../ui/button'
import { Lead, PageTitle } from '../rows'
import type { SectionProps } from '../section'
import styles from './source-control.module.css'

interface Identity {
  username: string
  email: string
}

/** Who commits on this machine. It is looked up each time the page is shown. */
export function GitHubSection({ change }: SectionProps) {
  const [identity, setIdentity] = useState<Identity | 'checking' | 'missing'>('checking')
  // As an effect event this uses the newest change function without being a dependency, so the
  // effect below runs only on mounting and not with every edit.
  const check = useEffectEvent(async () => {
    setIdentity('checking')
    try {
      const found = await window.api.checkGitConfig()
      // With nothing found the settings keep whatever identity they had; only the notice changes.
      setIdentity(found ?? 'missing')
      if (!found) return
      // Judged from the two texts alone: a name without an email gives false.
      const isAuthenticated = found.username !== '' && found.email !== ''
      change(settings => ({ ...settings, github: { ...found, isAuthenticated } }))
    } catch (error) {
      // For the person a failed question looks the same as a missing configuration; the cause is
      // only in the log.
      console.error('[Settings] Git could not be asked:', error)
      setIdentity('missing')
    }
  })
  useEffect(() => void check(), [])
  return (
    <>
      <PageTitle>GitHub Configuration</PageTitle>
      <Lead>Check your local Git configuration for GitHub authentication</Lead>
      <Button disabled={identity === 'checking'} onClick={() => check()}>
        {identity === 'checking' ? 'Checking...' : 'Check Git Config'}
      </Button>
      {identity === 'missing' && (
        <div className={styles.result} data-tone="wrong" role="alert">
          <CircleAlert size={14} />
          <b>Git not configured</b>
          <span>Git is not installed or configured. Set it up with these commands:</span>
          <code>git config --global user.name "Your Name"</code>
          <code>git config --global user.email "you@example.com"</code>
        </div>
      )}
      {typeof identity === 'object' && (
        <div className={styles.result} role="status">
          <CircleCheck size={14} />
          <b>Git configured</b>
          <span>Username: {identity.username}</span>
          <span>Email: {identity.email}</span>
        </div>
      )}
    </>
  )
}
