/*
 * Derives from the raw facts of a running instance both the single fields for display and one text
 * of several lines. The text starts with product and version, and gains a line for the build and
 * two for the system when these are known.
 */
import type { HostSystem } from '#contract/desktop-channels/host-bridge.ts'

export interface AboutInfo {
  version: string
  channel: string
  fromCheckout?: boolean | undefined
  devInstance?: { label: string; commit?: string | undefined } | undefined
  system?: HostSystem | undefined
  binding: 'local' | 'remote'
  now: Date
}

export interface AboutDetails {
  version: string
  /**
   * Null for production, unless the page runs from a checkout.
   */
  channel: string | null
  fromCheckout: boolean
  devLine: string | null
  year: number
  /** To be copied into a report. */
  details: string
}

const aboutPlatformNames: Readonly<Record<string, string>> = { win32: 'Windows', darwin: 'macOS', linux: 'Linux' }
const dot = ' \u00b7 '

export function buildAboutDetails(info: AboutInfo): AboutDetails {
  const { version, channel, fromCheckout, devInstance, system, binding, now } = info
  // Either part may be missing: label "cart" alone gives "cart", and neither gives null rather
  // than an empty string.
  const devLine = [devInstance?.label, devInstance?.commit?.slice(0, 7)].filter(Boolean).join(dot) || null
  // The copied text uses this even for a checkout, so production is never named there.
  const shownChannel = channel === 'production' ? null : channel
  const isRemote = binding === 'remote'
  const lines = [
    `Orvane ${version}${shownChannel ? ` (${shownChannel})` : ''}${isRemote ? ' on remote host' : ''}`,
    ...(devLine && !isRemote ? [`Build: ${devLine}`] : []),
  ]
  if (system) {
    const { platform, osVersion, arch, node, browser, v8 } = system
    const runtime = [`Node.js ${node}`, `Chromium ${browser}`, `V8 ${v8}`].join(dot)
    // In a remote window these facts are labelled as local, to keep them apart from the host named
    // in the first line.
    lines.push(
      `${isRemote ? 'Local shell' : 'OS'}: ${aboutPlatformNames[platform] ?? platform} ${osVersion} ${arch}`,
      `${isRemote ? 'Local runtime' : 'Runtime'}: ${runtime}`,
    )
  }
  return {
    version,
    channel: fromCheckout ? channel : shownChannel,
    fromCheckout: fromCheckout === true,
    devLine,
    year: now.getFullYear(),
    details: lines.join('\n'),
  }
}
