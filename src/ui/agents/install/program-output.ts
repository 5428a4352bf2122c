import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

const maxLength = 64 * 1024

/** What installers and updates have printed, by agent. It stays until somebody has read it. */
const outputs = createPageValue<Readonly<Record<string, string>>>({})

const write = (adapterId: string, text: string) => outputs.set({ ...outputs.read(), [adapterId]: text })

export const clearProgramOutput = (adapterId: string): void => write(adapterId, '')

export const addProgramOutput = (adapterId: string, chunk: string): void =>
  write(adapterId, ((outputs.read()[adapterId] ?? '') + chunk).slice(-maxLength))

export const useProgramOutput = (adapterId: string): { text: string; dismiss: () => void } => ({
  text: usePageValue(outputs)[adapterId] ?? '',
  dismiss: () => clearProgramOutput(adapterId),
})
