import type { DeepLinkIntent, DeepLinkResolution } from '#common/links/deep-link.ts'

export interface DeepLinkSignatures {
  /** A page resolves links to the settings itself. */
  'app.resolveDeepLink': (intent: DeepLinkIntent) => DeepLinkResolution
}
