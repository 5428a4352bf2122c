/** The sample rate that all speech models expect, in hertz. */
export const speechSampleRate = 16_000
