/*
 * Makes sure that a browser can be found, if need be by installing Chromium, and refuses
 * otherwise.
 */
import { findBrowser, missingBrowserMessage } from '../../src/platform/browser-location.js'
import { Refusal } from '../project.mjs'
import { installDebianPackages } from './debian.mjs'

export async function ensureBrowser() {
  if (findBrowser()) return
  // Where ORVANE_BROWSER is set, nothing is installed in its place.
  if (!process.env.ORVANE_BROWSER && (await installDebianPackages('chromium')) && findBrowser()) return
  throw new Refusal(missingBrowserMessage())
}
