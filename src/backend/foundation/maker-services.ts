/** The environment variable that sets each address. No page and no agent can change one, because tokens go there. */
const addressVariables = {
  account: 'ORVANE_ACCOUNT_URL',
  aiProxy: 'ORVANE_AI_PROXY_URL',
  drafts: 'ORVANE_DRAFTS_URL',
  /** The relay's console: the website that pairs devices. */
  relay: 'ORVANE_RELAY_URL',
  /** Not an address, but the relay's host keys: entries of the form `HOST TYPE KEY`, parted by commas. */
  relayHostKeys: 'ORVANE_RELAY_HOST_KEYS',
  updateFeed: 'ORVANE_UPDATE_FEED_URL',
  /** The address of the packed servers that desktops install on other machines. */
  hostLayers: 'ORVANE_HOST_LAYERS_URL',
  featureFlags: 'ORVANE_FEATURE_FLAGS_URL',
  crashReports: 'ORVANE_CRASH_REPORTS_URL',
  themeGallery: 'ORVANE_THEME_GALLERY_URL',
  fileHost: 'ORVANE_FILE_HOST_URL',
  /** The address of the releases of the `qm` tool, with the placeholders `{env}`, `{platform}` and `{arch}`. */
  qmReleases: 'ORVANE_QM_RELEASES_URL',
  /** Not an address, but the path of a `qm` tool on this machine. */
  qm: 'QM_BINARY',
} as const

/** The addresses of the maker's online services. Each is empty by default, and whatever needs an empty one is absent. */
export type MakerServices = Readonly<Record<keyof typeof addressVariables, string>>

export function readMakerServices(env: NodeJS.ProcessEnv): MakerServices {
  const addresses = Object.entries(addressVariables).map(([service, variable]) => [
    service,
    // A key may end in a slash.
    (service === 'relayHostKeys' ? env[variable] : env[variable]?.trim().replace(/\/+$/, '')) ?? '',
  ])
  return Object.fromEntries(addresses) as MakerServices
}
