/**
 * What helps where macOS itself keeps a folder from us, such as Documents. It asks about the program that Orvane was started
 * from, and refuses in other words than a folder whose owner lets nobody in.
 */
export function privacyRefusal(error: unknown, platform = process.platform): string | undefined {
  if (platform !== 'darwin' || (error as NodeJS.ErrnoException).code !== 'EPERM') return undefined
  return 'macOS keeps this from Orvane. Allow it in System Settings › Privacy & Security › Files and Folders, for the program that you start Orvane from.'
}
