import { useEffect, useState } from 'react'
import { GITHUB_WEB_HOST, type GithubSpec, PLUGIN_GITHUB_SPEC_HINT } from '../../../../shared/plugins/install'
import { classes } from '../../ui/classes'
import { GitHubMark } from '../../ui/marks/github-mark'
import styles from './plugins.module.css'

/** Says how the text in the field for repositories is read. */
export function GithubSpecPreview({ spec }: { spec: string }) {
  const text = spec.trim()
  const read = useReadSpec(text)
  if (text === '' || read === undefined) return null
  if (!read) return <p className={classes(styles.reading, styles.careful)}>{PLUGIN_GITHUB_SPEC_HINT}</p>
  return (
    <p className={styles.reading}>
      <GitHubMark size={14} />
      Installs
      <code className="truncate">
        {GITHUB_WEB_HOST}/{read.repo}
      </code>
      · {read.ref ?? 'default branch'}
    </p>
  )
}

/** The last reading stays until there is a newer one; null: it names no repository. */
function useReadSpec(text: string): GithubSpec | null | undefined {
  const [read, setRead] = useState<GithubSpec | null>()
  useEffect(() => {
    if (text === '') return setRead(undefined)
    let isWanted = true
    window.api.parsePluginGithub(text).then(
      answer => isWanted && setRead(answer),
      error => console.error('[plugins] the repository could not be read:', error),
    )
    return () => {
      isWanted = false
    }
  }, [text])
  return read
}
