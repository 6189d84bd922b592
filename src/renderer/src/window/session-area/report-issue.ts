import { openAddress } from '../../open-outside'

/** Opens a mail to the makers that says which version it is about. */
export async function reportIssue(address: string): Promise<void> {
  const version = await window.api.getAppVersion()
  const subject = encodeURIComponent('[Orvane] Issue Report')
  const body = encodeURIComponent(`\n\n---\nApp Version: ${version}\nOS: ${navigator.platform}`)
  await openAddress(`mailto:${address}?subject=${subject}&body=${body}`)
}
