import { isRecord, textOf } from '#common/json/read.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { createStoredValue } from '#ui/foundation/stored-value.ts'

/** What a pane beside a list shows of one of the list's items. */
export type PreviewTarget =
  /** All that the task holds. */
  | { kind: 'resources' }
  | { kind: 'resource'; resourceId: string }
  /** All links; `linkKey` is the one that the person is led to. */
  | { kind: 'links'; linkKey?: string }
  | { kind: 'link'; linkKey: string }
  | { kind: 'changes'; worktreeId: string }
  /** The pages that a session's agent and the person look at. */
  | { kind: 'browser'; sessionId: string }

export interface PreviewPaneRecord {
  /** The list that the pane belongs to. */
  viewKey: string
  itemId: string
  /** Null while the pane is closed. */
  target: PreviewTarget | null
  /** Grows with each opening in the page. */
  openStamp: number
  /** Grows each time that the person is led to what is shown already. */
  reveal: number
  vanished: string | null
  openedUnderFold: boolean
  /** The person has closed it. */
  dismissed: boolean
  closedOnItsOwn: boolean
}

export interface PreviewPlace {
  viewKey: string
  itemId: string
}

const keyOf = ({ viewKey, itemId }: PreviewPlace) => `${viewKey}:${itemId}`

const records = createPageValue<ReadonlyMap<string, PreviewPaneRecord>>(new Map())
/** What had the focus before its pane took it. */
const openers = new Map<string, Element>()
let lastStamp = 0

/** What each list showed last, for the next page. */
const lastShown = createStoredValue('previewPanes', (value) => (isRecord(value) ? value : null))

function parseTarget(value: unknown): PreviewTarget | undefined {
  if (!isRecord(value)) return undefined
  const [resourceId, linkKey, sessionId] = [value.resourceId, value.linkKey, value.sessionId].map(textOf)
  if (value.kind === 'resources') return { kind: 'resources' }
  if (value.kind === 'links') return { kind: 'links' }
  if (value.kind === 'browser' && sessionId) return { kind: 'browser', sessionId }
  if (value.kind === 'resource' && resourceId) return { kind: 'resource', resourceId }
  return value.kind === 'link' && linkKey ? { kind: 'link', linkKey } : undefined
}

const emptyRecord = (place: PreviewPlace): PreviewPaneRecord => ({
  ...place,
  target: null,
  openStamp: 0,
  reveal: 0,
  vanished: null,
  openedUnderFold: false,
  dismissed: false,
  closedOnItsOwn: false,
})

export const readPreviewPane = (place: PreviewPlace): PreviewPaneRecord =>
  records.read().get(keyOf(place)) ?? emptyRecord(place)

const identityOf = (target: PreviewTarget): string => {
  switch (target.kind) {
    case 'resource':
      return `resource:${target.resourceId}`
    case 'link':
      return `link:${target.linkKey}`
    case 'changes':
      return `changes:${target.worktreeId}`
    case 'browser':
      return `browser:${target.sessionId}`
    default:
      return target.kind
  }
}

const isSame = (one: PreviewTarget, other: PreviewTarget) => JSON.stringify(one) === JSON.stringify(other)

function write(record: PreviewPaneRecord): void {
  records.set(new Map(records.read()).set(keyOf(record), record))
  const { viewKey, itemId, target } = record
  lastShown.update((before) => {
    const { [viewKey]: shown, ...others } = before ?? {}
    if (target) return { ...others, [viewKey]: { itemId, target } }
    return isRecord(shown) && shown.itemId !== itemId ? { ...others, [viewKey]: shown } : others
  })
}

/** `name` is what people who use a screen reader hear of a target that takes another's place. */
export function openPreviewTarget(place: PreviewPlace, target: PreviewTarget, name?: string): void {
  const record = readPreviewPane(place)
  const { target: shown } = record
  if (shown && isSame(shown, target)) return
  const opened = { ...record, target, openStamp: (lastStamp += 1), dismissed: false, closedOnItsOwn: false }
  if (shown && identityOf(shown) === identityOf(target)) return write({ ...opened, reveal: record.reveal + 1 })
  const { activeElement } = document
  if (!shown && activeElement && activeElement !== document.body) openers.set(keyOf(place), activeElement)
  write({ ...opened, vanished: null })
  if (name) announceText(translate('dashboard.preview.pane.switchedAnnounce', { name }))
}

export interface PreviewCloseOptions {
  restoreFocus: boolean
  /** The pane's header, for a pane that took the focus from nothing. */
  header?: HTMLElement | null
  focusHeaderIfNoSavedFocus?: boolean
  focusElement?: HTMLElement | null
  /** The person wants no pane for this item. */
  dismiss?: boolean
  /** What closed it was no press of the person. */
  onItsOwn?: boolean
  name?: string | undefined
}

export function closePreviewPane(place: PreviewPlace, options: PreviewCloseOptions): void {
  const { dismiss = true, focusElement, focusHeaderIfNoSavedFocus = false, header, name, onItsOwn = false } = options
  const key = keyOf(place)
  const opener = openers.get(key)
  openers.delete(key)
  const record = readPreviewPane(place)
  write({
    ...record,
    target: null,
    vanished: null,
    openedUnderFold: false,
    dismissed: record.dismissed || dismiss,
    closedOnItsOwn: dismiss && onItsOwn,
  })
  if (record.target && name) announceText(translate('dashboard.preview.pane.closedAnnounce', { name }))
  if (!options.restoreFocus) return
  const next = focusElement?.isConnected ? focusElement : !opener && focusHeaderIfNoSavedFocus ? header : opener
  if (next instanceof HTMLElement && next.isConnected) next.focus({ preventScroll: true })
}

/** What is shown of an item now; on a new page, what its list showed last. */
export function useItemPreview(place: PreviewPlace): PreviewPaneRecord {
  const record = usePageValue(records).get(keyOf(place))
  if (record) return record
  const stored = lastShown.read()?.[place.viewKey]
  const target = isRecord(stored) && stored.itemId === place.itemId ? parseTarget(stored.target) : undefined
  return { ...emptyRecord(place), ...(target && { target }) }
}
