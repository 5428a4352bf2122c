/*
 * Lists the ways to open one folder: in an installed editor, in a terminal or in the file manager.
 * The editors come from a query, while the shell's capabilities decide on the terminal entry. The
 * menu's building blocks come in through `parts`, so the same entries fit different kinds of menu.
 */
import { useQuery } from '@tanstack/react-query'
import { AppWindow, SquareTerminal } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { getLocalShell, useShellCapabilities } from '#ui/foundation/host/shell-capabilities.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useOpenInEditor, useOpenInTerminal } from '#ui/shell/hosts/host-operations.ts'
import { RevealInFileManagerMenuItem } from '../drawing/host-items.tsx'
import type { MenuParts } from '../drawing/menu-kinds.ts'

/** The applications of this computer that can open a folder. */
export function OpenInEntries({ path, parts: { Item, Separator } }: { path: string; parts: MenuParts }) {
  const t = useTranslation()
  const { app } = useBackendClient()
  // Until the query answers, `editors` is empty and the other entries stand alone. The key holds
  // no path, so the answer is shared by all folders, and with an infinite `staleTime` it doesn't
  // go stale while it is cached.
  const { data: editors = [] } = useQuery({
    queryKey: ['installedEditors', 'named'],
    // The local shell is preferred if it offers the method, otherwise the back end is asked. The
    // chosen function is called apart from its object, so neither may rely on `this`.
    queryFn: () => (getLocalShell()?.getInstalledEditors ?? app.getInstalledEditors)(),
    staleTime: Infinity,
  })
  // `canReveal` serves only the separator here, which needs an editor above it and a terminal or
  // reveal entry below. The reveal item is rendered without being told of it.
  const { terminal: hasTerminal, reveal: canReveal } = useShellCapabilities()
  const openInEditor = useOpenInEditor()
  const openInTerminal = useOpenInTerminal()
  return (
    <>
      {editors.map(({ id: editorId, name }) => (
        <Item key={editorId} onSelect={() => openInEditor.mutate({ editorId, path })}>
          <AppWindow aria-hidden className={iconClass()} />
          {name}
        </Item>
      ))}
      {editors.length > 0 && (hasTerminal || canReveal) && <Separator />}
      {hasTerminal && (
        <Item onSelect={() => openInTerminal.mutate(path)}>
          <SquareTerminal aria-hidden className={iconClass()} />
          {t('hostOpen.terminal')}
        </Item>
      )}
      <RevealInFileManagerMenuItem Item={Item} path={path} />
    </>
  )
}
