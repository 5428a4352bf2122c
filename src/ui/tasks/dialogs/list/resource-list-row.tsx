/*
 * Draws one resource as a row of the list, with its checkbox, name, details and a button to remove
 * or restore it. The row keeps no selection or editing state of its own: the list passes both in
 * and hears of changes through the callbacks. Edits go through `source`, removals and restores
 * through `writes`, and a failed edit is told by `announcer`. With a task id the row is wrapped in
 * a context menu, whose removal takes the same path as the button's.
 */
import { Undo2, X } from 'lucide-react'
import { use, type ComponentProps, type ReactElement } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { InlineTextEditor } from '#ui/components/inputs/inline-editable-text.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useIsMounted } from '#ui/foundation/helpers/use-is-mounted.ts'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { UndoCountdown } from '#ui/providers/add-dialog/held-changes.ts'
import type { ResourceActionSource } from '#ui/providers/add-dialog/resource-actions.ts'
import { useShellCapabilities } from '#ui/foundation/host/shell-capabilities.ts'
import { SectionedContextMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import { linkReferenceText, resourceRowModel } from '#ui/work/rows/resource-rows.tsx'
import { isPromptNote } from '#ui/tasks/resources/actions/partition-resources.ts'
import { useResourceMenu } from '#ui/tasks/resources/actions/use-resource-menu.tsx'
import { canRenameResource, renameRefusalText } from '#ui/tasks/resources/actions/use-resource-rename.ts'
import { ResourceThumbnail } from '../resources/resource-thumbnail.tsx'
import { RepoNamesContext } from './repo-names.ts'
import styles from './resource-list.module.css'
import { EditableCell, RowBadge, UndoRing } from './row-parts.tsx'
import type { ResourceWrites } from './use-resource-writes.tsx'
import type { ResourceWriteAnnouncer } from './write-announcer.ts'

interface ResourceListRowProps extends Omit<ComponentProps<'div'>, 'resource'> {
  resource: TaskResourceRecord
  /**
   * Counted from zero; `aria-rowindex` counts from one, so index 0 is announced as row 1.
   */
  index: number
  source: ResourceActionSource
  writes: ResourceWrites
  announcer: ResourceWriteAnnouncer
  /**
   * Used only once the resource is no longer live, for the ring beside the way back.
   */
  countdown: UndoCountdown | undefined
  /** A change of it is under way. */
  busy: boolean
  selected: boolean
  /** Tab reaches the list here. */
  focusable: boolean
  /**
   * Has an effect only if the resource has a text to change here; `editedField` decides which one.
   */
  editing: boolean
  onOpen: (() => void) | undefined
  onEdit: () => void
  /**
   * `refocus` is handed on from the editor, so that the list can decide where the focus goes.
   */
  onEditEnd: (refocus: boolean) => void
  onSelectedChange: () => void
  /**
   * Called only after a restore that worked.
   */
  onRestored: () => void
}

export function ResourceListRow(props: ResourceListRowProps) {
  const { resource, source, ...row } = props
  const drawn = <DrawnRow resource={resource} source={source} {...row} />
  // Without a task there is nothing for the resource menu to act on, so the row is returned bare.
  if (source.taskId === undefined) return drawn
  return (
    <RowMenu taskId={source.taskId} resource={resource} onRemove={() => props.writes.remove([resource])}>
      {drawn}
    </RowMenu>
  )
}

interface RowMenuProps {
  taskId: string
  resource: TaskResourceRecord
  onRemove: () => void
  children: ReactElement
}

/**
 * A component of its own, because the menu's hook needs a task id and hooks cannot be called
 * conditionally. After the menu closes, the focus is meant for the enclosing row, not for the
 * element inside it that was clicked.
 */
function RowMenu({ taskId, resource, onRemove, children }: RowMenuProps) {
  const { editor: opensOutside } = useShellCapabilities()
  const { sections } = useResourceMenu(taskId, resource, { onOpenUrl: openExternalAddress, opensOutside }, { onRemove })
  return (
    <SectionedContextMenu sections={sections} focusReturn={(element) => element.closest<HTMLElement>('[role=row]')}>
      {() => children}
    </SectionedContextMenu>
  )
}

function DrawnRow({
  resource,
  index,
  source,
  writes,
  announcer,
  countdown,
  busy,
  selected,
  focusable,
  editing,
  onOpen,
  onEdit,
  onEditEnd,
  onSelectedChange,
  onRestored,
  ...props
}: ResourceListRowProps) {
  const t = useTranslation()
  const { icon, name, meta: rowMeta } = resourceRowModel(resource, { t, repoNames: use(RepoNamesContext) })
  const { id, bindingState, kind } = resource
  // The state of a link stands at the end of the row.
  const meta = (kind === 'link' && linkReferenceText(resource)) || rowMeta
  // Decides what the row allows: a resource that is not live cannot be selected or edited, and its
  // remove button gives way to one that brings it back.
  const isLive = bindingState === 'live'
  // A prompt note can be neither selected nor removed from its row.
  const isPrompt = isPromptNote(resource)
  // At most one text of a row can be edited: the title or, failing that, a file's description.
  const edited = editedField(resource, source)
  // A link without a title is named by its address.
  const isRepeated = typeof meta === 'string' && name.endsWith(meta)
  // Stands in place of the details when there is one, even if those would be hidden as a
  // repetition of the name.
  const description = kind === 'file' ? resource.description : null

  // Asked after a failed save, when the row may have left the screen along with its editor.
  const isDrawn = useIsMounted()
  // Saves the edited text and rejects if that fails. Text that differs only in outer blanks is not
  // sent: "Plan " over "Plan" ends here. An emptied field does differ, so it is sent. A
  // description is trimmed before it goes out, while a title is passed to `rename` as typed.
  async function save(text: string) {
    if (!edited || text.trim() === edited.text.trim()) return
    try {
      await (edited.field === 'title' ? source.rename(resource, text) : source.describe(id, text.trim()))
    } catch (err) {
      // A known refusal has its own wording; otherwise the error's message is used, or nothing if
      // what was thrown is not an `Error`.
      const reason = renameRefusalText(err, t) ?? (err instanceof Error ? err.message : '')
      announcer.failed(
        `taskDetail.resources.row.${edited.field === 'title' ? 'rename' : 'describe'}Failed`,
        name,
        reason,
        edited.field === 'description' && !isDrawn() ? text : undefined,
      )
      // Thrown again so that the editor, which was given `save`, learns that the text was not
      // stored. Without it, a failure would look like a success.
      throw err
    }
  }
  const editLabel =
    edited && t(edited.field === 'title' ? 'taskDetail.resources.row.rename' : 'taskDetail.resources.row.describe')
  // Built once and placed in whichever cell matches the edited field; the other cell goes on
  // showing its text.
  const editor = edited && editing && (
    <InlineTextEditor
      before={edited.text}
      label={editLabel ?? ''}
      save={save}
      onEnd={({ refocus }) => onEditEnd(refocus)}
    />
  )
  return (
    <div
      {...props}
      role="row"
      data-resource={id}
      data-state={bindingState}
      aria-rowindex={index + 1}
      aria-selected={selected}
      aria-busy={busy || undefined}
      tabIndex={focusable ? 0 : -1}
      className={styles.row}
    >
      <span role="gridcell" className={styles.check}>
        <Checkbox
          size="sm"
          tabIndex={-1}
          aria-label={t('taskDetail.resources.row.select', { name })}
          checked={selected}
          disabled={!isLive || isPrompt}
          onClick={(event) => event.stopPropagation()}
          onCheckedChange={onSelectedChange}
        />
      </span>
      <ResourceThumbnail resource={resource} icon={icon} />
      <span role="gridcell" className={styles.name}>
        {editor && edited?.field === 'title' ? (
          editor
        ) : (
          <EditableCell isTitle editLabel={isLive && edited?.field === 'title' ? editLabel : undefined} onEdit={onEdit}>
            {onOpen ? (
              <button
                type="button"
                tabIndex={-1}
                className={styles.open}
                // With one of the keys, the click selects the row.
                onClick={({ shiftKey, ctrlKey, metaKey }) => !(shiftKey || ctrlKey || metaKey) && onOpen()}
              >
                {name}
              </button>
            ) : (
              <span className={styles.text}>{name}</span>
            )}
          </EditableCell>
        )}
      </span>
      <span role="gridcell" className={styles.meta}>
        {editor && edited?.field === 'description' ? (
          editor
        ) : (
          <EditableCell editLabel={isLive && edited?.field === 'description' ? editLabel : undefined} onEdit={onEdit}>
            <span className={styles.text}>{description || (isRepeated ? null : meta)}</span>
          </EditableCell>
        )}
      </span>
      <span role="gridcell" className={styles.end}>
        <RowBadge resource={resource} />
        {isPrompt ? null : isLive ? (
          <IconButton
            size="xs"
            tabIndex={-1}
            label={t('taskDetail.resources.picks.remove', { name })}
            loading={busy}
            className={styles.remove}
            onClick={(event) => {
              // Keeps the click from reaching the handlers that the list puts on the row through
              // `props`, so removing does not also count as a click on the row.
              event.stopPropagation()
              writes.remove([resource])
            }}
          >
            <X />
          </IconButton>
        ) : (
          <>
            <UndoRing entry={countdown} />
            <Button
              variant="ghost"
              size="xs"
              loading={busy}
              aria-label={t('taskDetail.resources.row.restoreNamed', { name })}
              onClick={(event) => {
                event.stopPropagation()
                // `restore` resolves to whether the resource is back. Only then is the list told.
                void writes.restore(resource).then((isBack) => isBack && onRestored())
              }}
            >
              <Undo2 aria-hidden />
              {t(bindingState === 'archived' ? 'taskDetail.resources.row.restore' : 'common.undo')}
            </Button>
          </>
        )}
      </span>
    </div>
  )
}

/** The text of a resource that the person can change here. */
function editedField(
  resource: TaskResourceRecord,
  { canRename }: Pick<ResourceActionSource, 'canRename'>,
): { field: 'title' | 'description'; text: string } | undefined {
  // Renaming comes first: a file that can be renamed is edited by its name, and its description
  // becomes the editable text only where it cannot be.
  if (canRename && canRenameResource(resource)) {
    // What the editor starts with. For a link the label comes before the title: with no label and
    // the title "Fix login" it opens with "Fix login". An empty label still counts as one, as `??`
    // passes over only `null` and `undefined`. Kinds without a name start empty.
    const text =
      resource.kind === 'link'
        ? (resource.label ?? resource.title ?? '')
        : resource.kind === 'note'
          ? (resource.title ?? '')
          : 'name' in resource
            ? resource.name
            : ''
    return { field: 'title', text }
  }
  // A file without a description can still be given one, starting from an empty text. Any other
  // kind that cannot be renamed has nothing to edit.
  return resource.kind === 'file' ? { field: 'description', text: resource.description ?? '' } : undefined
}
