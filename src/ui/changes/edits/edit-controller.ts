import type { FileContents, FileDiffMetadata } from '@pierre/diffs'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { editHash, type WriteFileRequest } from '#common/git/file-contents.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { createUnsavedHold } from '#ui/foundation/unsaved-work.ts'
import { createEditorAdapter, type InlineEditor } from '../code/selection/editor-adapter.ts'
import type { EditorAdapter } from '../code/selection-surface.ts'
import type { ViewerItem } from '../code/viewer-item.ts'
import { whyUneditable, withoutByteOrderMark } from './editable-text.ts'
import { followCarets } from './follow-carets.ts'
import type { KeptEdit, KeptEdits } from './kept-edits.ts'
import { mergeLines } from '#common/text/merge-lines.ts'

/** `refused`: the file changed on disk since the edit began. The edit stays, as it does after `failed`. */
export type SaveOutcome = 'saved' | 'refused' | 'failed'

export interface UnsavedEdit {
  itemId: string
  path: string
  isSaving: boolean
}

export interface EditPlace {
  /** From 1. */
  line: number
  /** From 0. */
  character: number
}

/** Where an edit begins, and what the person types there before its editor is. */
export interface EditBeginning extends EditPlace {
  takeTyped: () => string
}

/** Edits of the working copy, where its files are shown. */
export interface EditController {
  /** Rises with each change of what the methods below answer. */
  version: () => number
  /** The items with unsaved edits. */
  editedItems: () => readonly UnsavedEdit[]
  /** Answers the function that ends it. */
  onEditsChanged: (listener: () => void) => () => void
  isArmed: (itemId: string) => boolean
  /** Lets the person type into the item, which writes that file. */
  arm: (itemId: string, path: string, at?: EditBeginning) => void
  /** Ends the editing of an item without unsaved edits. */
  disarm: (itemId: string) => void
  /** Saves the text as it stands, and goes on editing. */
  saveItem: (itemId: string) => Promise<SaveOutcome>
  /** Ends the edits of these files, or all. Those that can't be saved stay. */
  finishAll: (action: 'accept' | 'reject', paths?: readonly string[]) => Promise<readonly SaveOutcome[]>
  /** The item as the renderer gets it. */
  handItem: (item: ViewerItem) => ViewerItem
  /** The person took them away (discarded, deleted, took a side of a conflict), so their edits go without a warning. */
  dropPaths: (paths: readonly string[]) => void
  /** The next view that shows the file goes on with its edit, also when this one closes. */
  carry: (path: string) => void
  /** Goes on with an edit that was kept. */
  resume: (itemId: string, edit: KeptEdit) => void
  armedEditor: (itemId: string) => EditorAdapter | undefined
  /** A word is being composed, as with an input method, and would go with any other change of the text. */
  setComposing: (isComposing: boolean) => void
  /** What this view has last written into the file. */
  savedText: (path: string) => string | undefined

  // The renderer calls these.
  onEditorAttached: (itemId: string, editor: InlineEditor) => void
  onDocumentChange: (itemId: string, editor: InlineEditor) => void
  /** `accepted`: the item with the text that the editor had. */
  onEditorFinish: (itemId: string, editor: InlineEditor, accepted: ViewerItem) => 'accept' | 'reject'
}

export interface EditPorts {
  save: (request: WriteFileRequest) => Promise<{ hash: string }>
  kept: KeptEdits
  /** Tells the person how a save went that didn't succeed. */
  onSaveFailed: (path: string, outcome: 'refused' | 'failed', error?: unknown) => void
  onSetAside: (path: string) => void
  isRefusal: (error: unknown) => boolean
}

type Content = FileContents | FileDiffMetadata

type Selections = NonNullable<ReturnType<InlineEditor['getViewState']>['selections']>

interface ItemEdit {
  path: string
  editor?: InlineEditor
  /** The state of the document that the disk has. */
  clean?: { version: number; text: string }
  /** The text on disk on which the edit stands, and its hash. */
  base?: string | undefined
  baseHash?: string
  isEdited: boolean
  saves: number
  /** The disk has something newer than the text on which the edit stands, as a save has shown. */
  isRefused?: boolean
  /** The hashes of texts whose saves got no answer. The disk may have one of them all the same. */
  unanswered?: Set<string>
  /** The text that was handed to the editor and that it hasn't shown yet, and what was selected before. */
  incoming?: { text: string; selections: Selections }
  place?: { at: EditBeginning; focused: Element | null }
  resumed?: KeptEdit
  /** Until then, what the view has read may be older than what was saved. */
  settlesAt: number
  ending?: 'saved' | 'discarded'
  /** The view that shows the file next goes on with it. That may be this one. */
  isCarried?: boolean
}

interface HandedItem {
  source: ViewerItem
  content: Content
  isArmed: boolean
  item: ViewerItem
}

/** A read that began before a save is over by then. */
const settleMs = 1500

/** One that is taken up again counts before its editor is there. */
const isUnsaved = ({ isEdited, resumed }: ItemEdit) => isEdited || resumed !== undefined

const contentOf = (item: ViewerItem): Content => (item.type === 'file' ? item.file : item.fileDiff)
const withContent = (item: ViewerItem, content: Content): ViewerItem =>
  item.type === 'file' ? { ...item, file: content as FileContents } : { ...item, fileDiff: content as FileDiffMetadata }

const textOf = (content: Content): string => ('contents' in content ? content.contents : content.additionLines.join(''))

const withPlainEnds = (text: string): string => text.replace(/\r\n?/g, '\n')

export function createEditController({ save, kept, onSaveFailed, onSetAside, isRefusal }: EditPorts): EditController {
  const edits = new Map<string, ItemEdit>()
  const handed = new Map<string, HandedItem>()
  const saves = createKeyedQueue()
  const savedTexts = new Map<string, string>()
  const changes = new ListenerSet<void>()
  let version = 0
  let listed: readonly UnsavedEdit[] = []
  let isComposing = false
  const holdPage = createUnsavedHold()

  function announce() {
    version++
    listed = [...edits]
      .filter(([, edit]) => isUnsaved(edit))
      .map(([itemId, { path, saves }]) => ({ itemId, path, isSaving: saves > 0 }))
    holdPage(listed.length > 0)
    kept.follow(readUnsaved, listed)
    changes.call()
  }

  const readUnsaved = () => [...edits.values()].flatMap((edit) => (isUnsaved(edit) && toKept(edit)) || [])
  function toKept({ path, editor, base, baseHash, resumed }: ItemEdit): KeptEdit | undefined {
    if (resumed || !editor || baseHash === undefined) return resumed
    const caret = editor.getViewState().selections?.at(-1)?.start
    return {
      path,
      text: withoutByteOrderMark(editor.getText()),
      baseHash,
      base,
      ...(caret && { caret: { line: caret.line + 1, character: caret.character } }),
    }
  }

  const documentOf = ({ editor }: ItemEdit) => editor?.getEditState()?.document
  const readText = (edit: ItemEdit) => withoutByteOrderMark(edit.editor?.getText() ?? '')

  function differsFromDisk(edit: ItemEdit): boolean {
    const { clean } = edit
    if (!clean) return false
    // What is typed after an undo gets the version of what was undone, so equal versions alone prove nothing.
    return documentOf(edit)?.version !== clean.version || readText(edit) !== clean.text
  }

  function noteEdited(edit: ItemEdit) {
    const isEdited = differsFromDisk(edit)
    if (isEdited === edit.isEdited) return
    edit.isEdited = isEdited
    announce()
  }

  /** What the disk has is what the editor shows. */
  function setClean(edit: ItemEdit, text: string) {
    edit.clean = { version: documentOf(edit)?.version ?? 0, text }
    edit.base = text
    edit.baseHash = editHash(text)
    edit.isRefused = false
    delete edit.unanswered
  }

  /** Over the text that the edit began from, or one that this view has sent since without hearing that it arrived. */
  async function write(edit: ItemEdit, text: string, baseHash: string): Promise<{ hash: string }> {
    const unanswered = (edit.unanswered ??= new Set())
    const saveOver = (expectedHash: string, base?: string) =>
      save({ path: edit.path, text, expectedHash, ...(base !== undefined && { base }) })
    const { base } = edit
    try {
      let saving = saveOver(baseHash)
      for (const hash of unanswered) {
        saving = saving.catch((err: unknown) => {
          if (isRefusal(err)) return saveOver(hash)
          throw err
        })
      }
      // Somebody else has written there. Only now, since what came of our own saves would be merged as another's work.
      saving = saving.catch((err: unknown) => {
        if (base !== undefined && isRefusal(err)) return saveOver(baseHash, base)
        throw err
      })
      const saved = await saving
      unanswered.clear()
      return saved
    } catch (err) {
      if (!isRefusal(err)) unanswered.add(editHash(text))
      throw err
    }
  }

  async function saveText(edit: ItemEdit): Promise<SaveOutcome> {
    edit.saves++
    announce()
    try {
      // In turn: the next save of the file expects what this one leaves behind.
      return await saves.run(edit.path, async () => {
        const [text, atVersion] = [readText(edit), documentOf(edit)?.version]
        if (edit.baseHash === undefined || atVersion === undefined) {
          onSaveFailed(edit.path, 'failed')
          return 'failed'
        }
        const { hash } = await write(edit, text, edit.baseHash)
        savedTexts.set(edit.path, text)
        edit.base = text
        edit.baseHash = hash
        edit.clean = { version: atVersion, text }
        edit.isRefused = false
        edit.settlesAt = Date.now() + settleMs
        setTimeout(announce, settleMs)
        return 'saved'
      })
    } catch (err) {
      const outcome = isRefusal(err) ? 'refused' : 'failed'
      edit.isRefused = outcome === 'refused'
      onSaveFailed(edit.path, outcome, err)
      return outcome
    } finally {
      edit.saves--
      edit.isEdited = differsFromDisk(edit)
      announce()
    }
  }

  function end(itemId: string, edit: ItemEdit, ending: NonNullable<ItemEdit['ending']>) {
    edit.ending = ending
    edit.isEdited = false
    delete edit.resumed
    // An item that was never drawn has no editor that could report its end.
    if (!edit.editor) edits.delete(itemId)
    announce()
  }

  /** What the person typed stands, whatever else became of the file meanwhile. */
  function keepsContent(edit: ItemEdit, next: Content): boolean {
    if (edit.isEdited || edit.saves > 0 || isComposing) return true
    // A partial text would be completed later, when the person may be typing.
    if ('isPartial' in next && next.isPartial) return edit.clean !== undefined
    return Date.now() < edit.settlesAt && editHash(textOf(next)) !== edit.baseHash
  }

  function restoreKept(edit: ItemEdit, { text, baseHash, base, caret }: KeptEdit) {
    const { editor, clean } = edit
    const text_ = documentOf(edit)
    if (!editor || !text_) return
    const last = text_.lineCount - 1
    const range = { start: { line: 0, character: 0 }, end: { line: last, character: text_.getLineLength(last) } }
    const merged = clean && base !== undefined ? mergeLines(base, text, clean.text) : undefined
    const newText = merged ?? text
    editor.applyEdits([{ range, newText }])
    // Where the file has other changes in the same lines, the save is refused, as it would have been.
    if (merged === undefined) Object.assign(edit, { base, baseHash })
    if (caret) {
      const place = { line: caret.line - 1, character: caret.character }
      const [{ start } = { start: place }] = followCarets(text, newText, [{ start: place, end: place }])
      editor.focus({ lineNumber: start.line + 1, character: start.character })
    }
    noteEdited(edit)
  }

  function beginAt(editor: InlineEditor, at: EditBeginning) {
    const place = { line: Math.max(at.line, 1) - 1, character: at.character }
    const typed = at.takeTyped()
    if (typed) editor.applyEdits([{ range: { start: place, end: place }, newText: typed }])
    const lines = typed.split('\n')
    const character = lines.at(-1)!.length + (lines.length === 1 ? place.character : 0)
    editor.focus({ lineNumber: place.line + lines.length, character, preventScroll: true })
  }

  return {
    version: () => version,
    editedItems: () => listed,
    onEditsChanged: (listener) => changes.add(listener),
    isArmed: (itemId) => edits.has(itemId) && edits.get(itemId)?.ending === undefined,

    arm(itemId, path, at) {
      const place = at && { at, focused: document.activeElement }
      const known = edits.get(itemId)
      if (known && !known.ending) {
        if (at && known.editor) beginAt(known.editor, at)
        return
      }
      edits.set(itemId, { path, isEdited: false, saves: 0, settlesAt: 0, ...(place && { place }) })
      announce()
    },
    disarm(itemId) {
      const edit = edits.get(itemId)
      if (edit && !isUnsaved(edit) && edit.saves === 0) end(itemId, edit, 'discarded')
    },

    async saveItem(itemId) {
      const edit = edits.get(itemId)
      return edit ? saveText(edit) : 'failed'
    },
    async finishAll(action, paths) {
      const chosen = [...edits].filter(([, edit]) => isUnsaved(edit) && (!paths || paths.includes(edit.path)))
      return Promise.all(
        chosen.map(async ([itemId, edit]) => {
          const outcome = action === 'accept' ? await saveText(edit) : 'saved'
          // It was discarded to see what the disk has, and can go on from there.
          const refused = action === 'reject' && edit.isRefused && toKept(edit)
          if (refused) kept.keep({ ...refused, isLeft: true })
          if (outcome === 'saved' && (action === 'reject' || !edit.isEdited)) {
            end(itemId, edit, action === 'accept' ? 'saved' : 'discarded')
          }
          return outcome
        }),
      )
    },
    dropPaths(paths) {
      for (const path of paths) while (kept.take(path));
      for (const [itemId, edit] of edits) if (paths.includes(edit.path)) end(itemId, edit, 'discarded')
    },
    carry(path) {
      for (const [itemId, edit] of edits) {
        if (edit.path !== path) continue
        if (edit.isEdited) edit.isCarried = true
        else if (edit.resumed) {
          kept.keep({ ...edit.resumed, isCarried: true })
          edits.delete(itemId)
          announce()
        }
      }
    },
    resume(itemId, keptEdit) {
      const edit = edits.get(itemId)
      if (edit?.editor && !edit.ending) return restoreKept(edit, keptEdit)
      const { path } = keptEdit
      edits.set(itemId, { path, isEdited: false, saves: 0, settlesAt: 0, resumed: keptEdit })
      announce()
    },

    handItem(item) {
      const edit = edits.get(item.id)
      const before = handed.get(item.id)
      if (!edit && !before) return item
      const isArmed = edit !== undefined && edit.ending === undefined
      const next = contentOf(item)
      const keeps = before?.isArmed && isArmed && next !== before.content && keepsContent(edit, next)
      const content = keeps ? before.content : next
      if (before?.source === item && before.content === content && before.isArmed === isArmed) return before.item
      if (isArmed && edit.clean && content !== before?.content) {
        const text = withoutByteOrderMark(textOf(content))
        // The editor tells of no change when it has that text already, and the person may type it again later.
        if (text === readText(edit)) delete edit.incoming
        else edit.incoming = { text, selections: edit.editor?.getViewState().selections ?? [] }
      }
      const handedItem: ViewerItem = {
        ...withContent(item, content),
        edit: isArmed,
        version: Math.max(item.version ?? 0, before?.item.version ?? 0) + 1,
      }
      handed.set(item.id, { source: item, content, isArmed, item: handedItem })
      return handedItem
    },

    setComposing(composing) {
      isComposing = composing
      if (!composing) announce()
    },
    savedText: (path) => savedTexts.get(path),
    armedEditor(itemId) {
      const editor = edits.get(itemId)?.editor
      return editor && createEditorAdapter(editor)
    },

    onEditorAttached(itemId, editor) {
      const edit = edits.get(itemId)
      if (!edit || edit.editor === editor) return
      edit.editor = editor
      // Not what the editor has: a busy page hears of it late, when somebody may have typed already.
      const given = handed.get(itemId)
      setClean(edit, given ? withoutByteOrderMark(textOf(given.content)) : readText(edit))
      const { place, resumed } = edit
      delete edit.place
      delete edit.resumed
      // The editor isn't ready for calls while it tells of itself.
      queueMicrotask(() => {
        if (resumed) restoreKept(edit, resumed)
        else noteEdited(edit)
        const focused = document.activeElement
        if (place && (focused === place.focused || focused === document.body || !focused)) {
          beginAt(editor, place.at)
        }
        announce()
      })
    },

    onDocumentChange(itemId, editor) {
      const edit = edits.get(itemId)
      if (!edit?.clean) return
      delete edit.isCarried
      edit.editor = editor
      const { clean, incoming } = edit
      // The editor ends all lines alike, and nobody has typed that.
      if (!edit.isEdited && incoming && withPlainEnds(readText(edit)) === withPlainEnds(incoming.text)) {
        const isLossless = handed.get(itemId)?.item.type === 'file'
        if (whyUneditable(incoming.text, isLossless)) return end(itemId, edit, 'discarded')
      }
      if (!edit.isEdited && incoming && readText(edit) === incoming.text) {
        const selections = followCarets(clean.text, incoming.text, incoming.selections)
        setClean(edit, incoming.text)
        delete edit.incoming
        // The editor takes all of the text for new, and what is typed next would stand at its end. It isn't ready for calls
        // while it tells of a change.
        const isFolded = handed.get(itemId)?.item.collapsed
        if (!isFolded) queueMicrotask(() => editor.setViewState({ ...editor.getViewState(), selections }))
      }
      noteEdited(edit)
      if (edit.isEdited) kept.follow(readUnsaved, listed)
    },

    onEditorFinish(itemId, editor, accepted) {
      const edit = edits.get(itemId)
      if (!edit) return 'reject'
      const { path, ending, isCarried } = edit
      edits.delete(itemId)
      if (ending === 'saved') {
        // It stays until the view has read the file again.
        const last = handed.get(itemId)
        if (last) handed.set(itemId, { ...last, isArmed: false, item: accepted })
        return 'accept'
      }
      const left = ending !== 'discarded' && edit.isEdited && toKept({ ...edit, editor })
      if (left) {
        kept.keep({ ...left, ...(isCarried && { isCarried }) })
        if (!isCarried) onSetAside(path)
      }
      // Within the renderer's own update, which this would begin anew.
      queueMicrotask(announce)
      return 'reject'
    },
  }
}
