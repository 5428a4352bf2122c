import { useEffect, type RefObject } from 'react'
import { isBehindOpenLayer } from '#ui/components/primitives/layers/focused-element.ts'
import { isWritingOutside } from '#ui/components/primitives/layers/writing-place.ts'
import type { PromptComposerHandle } from './prompt-composer.tsx'

/**
 * Leads whoever comes to write into the composer. A page may still be loading when its person opens a menu, which would
 * close as soon as it lost the focus, or searches for something, whose words would go to the agent.
 */
export function useComposerFocus(composer: RefObject<PromptComposerHandle | null>, active: boolean): void {
  useEffect(() => {
    const view = composer.current?.editor()?.view
    if (active && view && !isBehindOpenLayer(view.dom) && !isWritingOutside(view.dom)) view.focus()
  }, [composer, active])
}
