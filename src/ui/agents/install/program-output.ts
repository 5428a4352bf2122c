import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

const maxLength = 64 * 1024

/** What installers and updates have printed, by agent. It stays until somebody has read it. */
const outputs = createPageValue<Readonly<Record<string, string>>>({})

const write = (adapterId: string, text: string) => outputs.set({ ...outputs.read(), [adapterId]: text })

export const clearProgramOutput = (adapterId: string): void => write(adapterId, '')

export const addProgramOutput = (adapterId: string, chunk: string): void =>
  write(adapterId, ((outputs.read()[adapterId] ?? '') + chunk).slice(-maxLength))

/**
 * Why the last install of an agent has failed, by agent id. Kept here because the view that started the install may be
 * gone by then.
 */
const failures = createPageValue<Readonly<Record<string, string | undefined>>>({})

export const setInstallFailure = (adapterId: string, message: string | undefined): void =>
  failures.set({ ...failures.read(), [adapterId]: message })

export const useInstallFailure = (adapterId: string): string | undefined => usePageValue(failures)[adapterId]

export const useProgramOutput = (adapterId: string): { text: string; dismiss: () => void } => ({
  text: usePageValue(outputs)[adapterId] ?? '',
  dismiss: () => clearProgramOutput(adapterId),
})
