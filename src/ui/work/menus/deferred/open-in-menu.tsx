/*
 * Builds the entries that open one folder elsewhere on the computer: a row per installed editor,
 * then the terminal and the file manager. Choosing an editor opens the folder and records that
 * editor as the last one used. Separately, a row's pin writes the default editor to the settings,
 * and every row compares its own id with that setting to show whether it is pinned.
 */
import { AppWindow, SquareTerminal } from 'lucide-react'
import { settings } from '#contract/settings/values.ts'
import { PinnableItem } from '#ui/components/menus/pinnable-item.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useInstalledEditors } from '#ui/foundation/host/installed-editors.ts'
import { useShellCapabilities } from '#ui/foundation/host/shell-capabilities.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useOpenInEditor, useOpenInTerminal } from '#ui/shell/hosts/host-operations.ts'
import { useNoteLastEditor } from '#ui/shell/hosts/last-editor.ts'
import { RevealInFileManagerMenuItem } from '../drawing/host-items.tsx'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'

/** The applications of this computer that can open a folder. */
export function OpenInMenu({ path, parts: { Item, Separator } }: { path: string; parts: MenuParts }) {
  const t = useTranslation()
  const editors = useInstalledEditors()
  // These flags also decide on the separator, which is drawn only when an editor stands above it
  // and the terminal or the file manager may follow.
  const { terminal: hasTerminal, reveal: canReveal } = useShellCapabilities()
  const openInEditor = useOpenInEditor()
  const noteLast = useNoteLastEditor()
  const openInTerminal = useOpenInTerminal()
  return (
    <>
      {editors.map(({ id: editorId, name }) => (
        <OpenInMenuRow
          key={editorId}
          Item={Item}
          editor={{ id: editorId, name }}
          onSelect={() => {
            // The mutation isn't awaited, so the editor is noted as the last one before it is
            // known whether the folder opened.
            openInEditor.mutate({ editorId, path })
            noteLast(editorId)
          }}
        />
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

/** The editor that opens files unless another is chosen. */
function usePinnedEditor() {
  const { key } = settings['general.default-editor']
  // Each row reads the setting by itself, so pinning one editor also updates the row that was
  // pinned before.
  const { value: pinnedEditorId } = useSettingWithLocal(key)
  const { mutate: store } = useSetSetting()
  return {
    pinnedEditorId,
    // The store takes JSON text, so the id `abc` is written as `"abc"`, with its quotes.
    setDefault: (id: string) => store({ key, value: JSON.stringify(id) }),
    // This is the JSON text for null, which clears the choice. It can't be mistaken for an
    // editor's id, since an id is stored with quotes.
    unsetDefault: () => store({ key, value: 'null' }),
  }
}

interface OpenInMenuRowProps {
  Item: MenuParts['Item']
  editor: { id: string; name: string }
  onSelect: () => void
}

/** An editor to open the folder in. Its pin makes it the default editor for files. */
function OpenInMenuRow({ Item, editor: { id, name }, onSelect }: OpenInMenuRowProps) {
  const t = useTranslation()
  // Called before the early return below, because hooks must run in the same order on every
  // render.
  const { pinnedEditorId, setDefault, unsetDefault } = usePinnedEditor()
  // The files of another machine don't open in the default editor, so there is nothing to pin.
  if (getHostBridge()?.bindingKind !== 'local') {
    // The plain row still opens the folder; it only lacks the pin.
    return (
      <Item onSelect={onSelect}>
        <AppWindow aria-hidden className={iconClass()} />
        {name}
      </Item>
    )
  }
  return (
    <PinnableItem
      Item={Item}
      icon={AppWindow}
      onSelect={onSelect}
      isPinned={id === pinnedEditorId}
      pinnedDescription={t('openIn.isDefault')}
      pinLabel={t('openIn.setDefault', { name })}
      unpinLabel={t('openIn.unsetDefault', { name })}
      onPin={() => setDefault(id)}
      onUnpin={unsetDefault}
    >
      {name}
    </PinnableItem>
  )
}
