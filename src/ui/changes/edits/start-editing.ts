import { catchTyping } from '#ui/components/primitives/layers/catch-typing.ts'
import type { FullTexts } from '../code/patch/full-texts.ts'
import type { ViewerItem } from '../code/viewer-item.ts'
import { whyUneditable } from './editable-text.ts'
import type { EditController, EditPlace } from './edit-controller.ts'

/** Why nobody can type into a text, which only all of it tells. */
export type EditRefusal = NonNullable<ReturnType<typeof whyUneditable>>

interface EditStart {
  item: ViewerItem
  /** The file that the edit writes. */
  target: string
  place: EditPlace | undefined
  texts: FullTexts
  edits: EditController
}

/** Lets the person type into an item, or answers why not. Nothing happens while its whole text can't be read. */
export async function startEditing({ item, target, place, texts, edits }: EditStart): Promise<EditRefusal | undefined> {
  const focused = document.activeElement
  const takeTyped = holdTyping()
  let isArmed = false
  try {
    if (!(await texts.ensure(item))) return undefined
    const refusal = (await texts.ensureStored(item))
      ? whyUneditable(wholeTextOf(item, texts), item.type === 'file')
      : 'other'
    if (refusal) return refusal
    // Whoever has gone on elsewhere meanwhile, such as to the search, keeps typing there.
    isArmed = place !== undefined && document.activeElement === focused
    edits.arm(item.id, target, isArmed ? { ...place!, takeTyped } : undefined)
    return undefined
  } finally {
    if (!isArmed) takeTyped()
  }
}

/** Keeps what is typed before the editor is there. Answers what ends that and gives the text. */
function holdTyping(): () => string {
  let text = ''
  const end = new AbortController()
  const { signal } = end
  const onLeave = () => end.abort()
  catchTyping({ type: (change) => (text = change(text)), onLeave, signal })
  window.addEventListener('mousedown', onLeave, { capture: true, signal })
  return () => {
    end.abort()
    return text
  }
}

function wholeTextOf(item: ViewerItem, texts: FullTexts): string {
  if (item.type === 'file') return item.file.contents
  return texts.textsOf(item.fileDiff)?.newText ?? item.fileDiff.additionLines.join('')
}
