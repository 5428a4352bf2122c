import { useCallback, useEffect, type RefObject } from 'react'
import { isBehindOpenLayer } from '#ui/components/primitives/layers/focused-element.ts'
import { findFieldBeforeResize, isWritingOutside } from '#ui/components/primitives/layers/writing-place.ts'
import { useOnReturn } from '#ui/foundation/kept-view.ts'
import type { PromptComposerHandle } from './prompt-composer.tsx'

const composers = new WeakSet<Element>()

/** Only the size of the window brought the composer, and the person writes in a shell or a note. */
function isLeftElsewhere(): boolean {
  const field = findFieldBeforeResize()
  return field !== null && !composers.has(field)
}

/**
 * Leads whoever comes to write into the composer. A page may still be loading when its person opens a menu, which would
 * close as soon as it lost the focus, or searches for something, whose words would go to the agent.
 */
export function useComposerFocus(composer: RefObject<PromptComposerHandle | null>, active: boolean): void {
  const comeToWrite = useCallback(() => {
    const view = composer.current?.editor()?.view
    if (!view) return
    composers.add(view.contentDOM)
    if (active && !isBehindOpenLayer(view.dom) && !isWritingOutside(view.dom) && !isLeftElsewhere()) view.focus()
  }, [composer, active])
  useEffect(comeToWrite, [comeToWrite])
  useOnReturn(comeToWrite)
}
