/*
 * Builds three mutation hooks that open a path in the file manager, a terminal or an editor. Each
 * prefers the local shell's function and falls back to the back end's, choosing anew at every
 * call.
 */
import { useMutation } from '@tanstack/react-query'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { getLocalShell } from '#ui/foundation/host/shell-capabilities.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'

/** Makes the hook for something that the person's own desktop does with a path. A failure is told in a notice. */
const hostOperation = <Target>(
  failedTitle: PlainMessageKey,
  run: (client: BackendClient, target: Target) => Promise<unknown>,
) =>
  function useHostOperation() {
    const client = useBackendClient()
    return useMutation({
      mutationFn: (target: Target) => run(client, target),
      onError: (error) => toast.error({ title: translate(failedTitle), cause: error }),
    })
  }

/**
 * The chosen function is called apart from its object, so neither candidate may rely on `this`.
 * The same holds for the two hooks below.
 */
export const useRevealInFileManager = hostOperation('hostOpen.errorFileManager', ({ app }, path: string) =>
  (getLocalShell()?.reveal ?? app.revealInFileManager)(path),
)

export const useOpenInTerminal = hostOperation('hostOpen.errorTerminal', ({ app }, path: string) =>
  (getLocalShell()?.openInTerminal ?? app.openInTerminal)(path),
)

/**
 * A mutation takes a single variable, so the editor's id and the path travel in one object.
 */
export const useOpenInEditor = hostOperation(
  'hostOpen.errorEditor',
  ({ app }, { editorId, path }: { editorId: string; path: string }) =>
    (getLocalShell()?.openInEditor ?? app.openInEditor)(editorId, path),
)
