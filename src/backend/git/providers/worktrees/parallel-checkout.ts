/** Git's settings for how many files it writes at once. */
export const ownCheckoutSettings = String.raw`^checkout\.(workers|thresholdforparallelism)$`

/** As many workers as there are cores, from a size at which they pay. For whoever has no settings of their own. */
export const parallelCheckout: readonly (readonly [key: string, value: string])[] =
  process.platform === 'linux' || process.platform === 'win32'
    ? [
        ['checkout.workers', '0'],
        ['checkout.thresholdForParallelism', '500'],
      ]
    : []
