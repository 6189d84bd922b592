/*
 * Asks through window.api which command line tools are installed and lists each as installed or
 * missing, in a dialog that the person accepts to go on. Whether the dialog is open lives in a
 * small store, so plain code can open it while components follow it through a hook. Accepting
 * first saves that onboarding is done, then closes the dialog, then starts the getting-started
 * checklist. A missing tool or a failed check doesn't keep anybody from accepting.
 */
import { Check, Coffee, GitPullRequest, type LucideIcon, SquareTerminal, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { create } from 'zustand'
import { changeSettings } from '../model/edits/settings'
import { Button } from '../ui/button'
import { Dialog } from '../ui/layers/dialog'
import { isMac } from '../ui/mac'
import { Spinner } from '../ui/measures'
import { beginGettingStarted } from './getting-started'
import styles from './welcome.module.css'

/**
 * Derived from what the check answers, so a tool listed below under an id that the check doesn't
 * report fails to compile.
 */
type ToolReport = Awaited<ReturnType<typeof window.api.checkTools>>

interface Tool {
  id: keyof ToolReport
  name: string
  Icon: LucideIcon
  description: string
  /**
   * A shell command that is only shown as text, and only on a Mac; nothing here runs it.
   */
  install: string
}

const TOOLS: readonly Tool[] = [
  {
    id: 'git',
    name: 'Git',
    Icon: SquareTerminal,
    description: 'Required for version control and repository management.',
    install: 'brew install git',
  },
  {
    id: 'gh',
    name: 'GitHub CLI',
    Icon: GitPullRequest,
    description: 'Required for pull requests and issue management.',
    install: 'brew install gh',
  },
  {
    id: 'brew',
    name: 'Homebrew',
    Icon: Coffee,
    description: 'Recommended package manager for macOS.',
    install:
      '/bin/bash -c "$(curl -fsSL https://raw.githubusercontent.com/Homebrew/install/HEAD/install.sh)"',
  },
]

/** Of one that is installed. */
const TOOL_HEIGHT_PX = 55

/**
 * Homebrew is left out except on a Mac. The length also sets the height held free during the
 * check: three tools keep 3 × 55 = 165 px, two keep 110 px.
 */
const TOOLS_HERE = TOOLS.filter(({ id }) => isMac || id !== 'brew')

const useWelcome = create<{ isOpen: boolean }>(() => ({ isOpen: false }))

export const showWelcome = () => useWelcome.setState({ isOpen: true })
export const useIsWelcomeOpen = () => useWelcome(state => state.isOpen)

/** The first thing that anybody sees. */
export const Welcome = () => useIsWelcomeOpen() && <WelcomeDialog />

function WelcomeDialog() {
  // Null while the check runs. An empty report stands for a failed check: only a value of exactly
  // true counts as installed, so each tool then shows as missing.
  const [report, setReport] = useState<Partial<ToolReport> | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  useEffect(() => {
    window.api.checkTools().then(setReport, error => {
      console.error('Failed to check tools:', error)
      setReport({})
    })
  }, [])

  const accept = async () => {
    try {
      // The function form carries over the other stored settings. It is awaited before the dialog
      // closes, so a failed save leaves the dialog open with its message and the button can be
      // pressed again.
      await changeSettings(stored => ({ ...stored, hasCompletedOnboarding: true }))
    } catch (error) {
      console.error('Failed to save settings:', error)
      return setProblem(`This could not be saved: ${(error as Error).message}`)
    }
    useWelcome.setState({ isOpen: false })
    // Not awaited, as the dialog is already closed; the call catches and logs its own failure.
    void beginGettingStarted()
  }

  return (
    <Dialog label="Welcome to Orvane" className={styles.welcome} width={520}>
      <header className={styles.head}>
        <img src="icon.svg" alt="Orvane Logo" width={48} height={48} draggable={false} />
        <div>
          <h2>Welcome to Orvane</h2>
          <p>Let's make sure you have everything needed to get started.</p>
        </div>
      </header>
      {report === null && (
        // The button below must not move away from a press that is on its way.
        <p className={styles.checking} style={{ minHeight: `${TOOLS_HERE.length * TOOL_HEIGHT_PX}px` }}>
          <Spinner label="Checking" />
          Checking system requirements...
        </p>
      )}
      {report !== null &&
        TOOLS_HERE.map(tool => <ToolRow key={tool.id} {...tool} isInstalled={report[tool.id] === true} />)}
      <footer className={styles.foot}>
        {problem && (
          <p className={styles.problem} role="alert">
            {problem}
          </p>
        )}
        <Button kind="primary" size="large" icon={<Check size={14} />} data-autofocus onClick={accept}>
          Accept and Continue
        </Button>
      </footer>
    </Dialog>
  )
}

/**
 * The commands suit a Mac only, so elsewhere a missing tool gets a general hint instead.
 */
const ToolRow = ({ name, Icon, description, install, isInstalled }: Tool & { isInstalled: boolean }) => (
  <div className={styles.tool} data-missing={!isInstalled}>
    <span className={styles.mark}>
      <Icon size={16} />
    </span>
    <b>{name}</b>
    <span className={styles.is}>
      {isInstalled ? <Check size={14} /> : <X size={14} />}
      {isInstalled ? 'Installed' : 'Missing'}
    </span>
    <small>{description}</small>
    {!isInstalled && !isMac && <small>Install it with your system's package manager.</small>}
    {!isInstalled && isMac && <code className={styles.command}>{install}</code>}
  </div>
)
