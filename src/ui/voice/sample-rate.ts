/** What speech models take. */
export const speechSampleRate = 16_000
