/*
 * Describes the choices a launch can override, such as model, mode and option values, and a preset
 * that records those applied.
 */
import { z } from 'zod'
import { id } from '../checked.ts'

const optionValues = z.record(z.string(), z.union([z.string(), z.boolean()]))

export const launchOverrides = z.object({
  modelId: z.string().optional(),
  modeId: z.string().optional(),
  configOverrides: optionValues.optional(),
  launchConfigOverrides: optionValues.optional(),
  mcpServers: z.record(z.string(), z.boolean()).optional(),
})

/**
 * Every override is optional, so an empty `applied` is valid, but it cannot be missing.
 */
export const sessionPreset = z.object({ id, applied: launchOverrides, edited: z.boolean().optional() })
