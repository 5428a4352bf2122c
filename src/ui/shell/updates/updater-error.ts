import type { UpdaterOperation } from '#contract/desktop-channels/updates.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { toast } from '#ui/components/toasts/toast.tsx'

/** What the updater does just now, so that a failure without a name can be told as what it is. */
export interface CurrentOperation {
  kind: UpdaterOperation
  requiresAdminInstall?: boolean
}

const titles = {
  check: 'update.checkFailed',
  download: 'update.downloadFailed',
  install: 'update.installFailed',
} as const

let current: CurrentOperation | null = null
let isReporting = false

export function noteUpdaterOperation(operation: CurrentOperation | null): void {
  current = operation
}

/** One failure may arrive on several roads at once, and is told once. A later one takes its place. */
export function reportUpdaterError(message: string, translate: Translator, kind?: UpdaterOperation): void {
  if (isReporting) return
  isReporting = true
  const operation = current
  queueMicrotask(() => {
    isReporting = false
    if (current === operation) current = null
  })
  const failed = kind ?? operation?.kind
  const needsAdmin = failed === 'install' && operation?.kind === 'install' && operation.requiresAdminInstall
  const hint = needsAdmin && translate('update.installFailedAdminHint')
  toast.error({
    id: 'updater-error',
    title: translate(failed ? titles[failed] : 'update.updateFailed'),
    message: [message, hint].filter(Boolean).join('\n\n') || undefined,
  })
}
