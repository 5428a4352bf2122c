/*
 * Saves a wizard's connection and tells the page about each stage through its callbacks.
 * `onSaving` runs before the request, then either `onSaveFailed` or a toast with `onSaved`. A ref
 * holds the id of the latest save, so an older one that finishes late can be told apart.
 */
import { useRef } from 'react'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSaveConnection } from '#ui/remote/data/actions.ts'

export interface WizardPorts {
  saved: readonly ConnectionConfig[]
  onClose: () => void
  onSaving: (config: ConnectionConfig, password: string | undefined) => void
  onSaved: (config: ConnectionConfig) => void
  onSaveFailed: (config: ConnectionConfig) => void
}

/** Answers whether the connection was saved. Only the last save has a say in what the page shows then. */
export function useWizardSave({ onSaving, onSaved, onSaveFailed }: Omit<WizardPorts, 'saved' | 'onClose'>) {
  const t = useTranslation()
  const { mutateAsync, isPending } = useSaveConnection()
  const inFlight = useRef<string>(undefined)
  return {
    isSaving: isPending,
    save: async (config: ConnectionConfig, password?: string): Promise<boolean> => {
      inFlight.current = config.id
      onSaving(config, password)
      const isSaved = await mutateAsync(config).then(
        () => true,
        // The person was told.
        () => false,
      )
      if (!isSaved) onSaveFailed(config)
      // If A is saved and then B, A finds B's id here and returns its result without a toast or
      // `onSaved`. A failure of A has already been reported above.
      if (inFlight.current !== config.id) return isSaved
      inFlight.current = undefined
      if (isSaved) {
        toast.success({ title: t('settings.form.savedToast', { name: config.name }) })
        onSaved(config)
      }
      return isSaved
    },
  }
}
