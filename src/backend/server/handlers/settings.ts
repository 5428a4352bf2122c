import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'

export const createSettingsHandlers = ({ db }: Pick<BackendServices, 'db' | 'events'>) =>
  ({ getSettings: () => db.getSettings() }) satisfies HandlerSet<'app'>
