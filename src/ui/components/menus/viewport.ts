import { useCallback } from 'react'
import { layerCollisionPadding } from '../primitives/layers/layer-contexts.ts'

/** Moves a menu back inside the window where the toolkit gives up: it is too wide, or grew since. Answers a disposer. */
export function keepMenuInViewport(content: HTMLElement, leftMargin: number, rightMargin: number): () => void {
  const wrapper = content.closest<HTMLElement>('[data-radix-popper-content-wrapper]')
  if (!wrapper) return () => {}

  const shift = () => {
    const usable = document.documentElement.clientWidth - leftMargin - rightMargin
    const { left, right, width } = wrapper.getBoundingClientRect()
    const end = leftMargin + usable
    const distance = width > usable || left < leftMargin ? leftMargin - left : Math.min(end - right, 0)
    content.style.translate = distance === 0 ? '' : `${distance}px`
  }
  const moves = new MutationObserver(shift)
  moves.observe(wrapper, { attributeFilter: ['style'] })
  const sizes = new ResizeObserver(shift)
  sizes.observe(content)
  shift()
  return () => {
    moves.disconnect()
    sizes.disconnect()
  }
}

/** For the `ref` of a menu's content. */
export const useViewportKeeper = () =>
  useCallback(
    (content: HTMLElement | null) =>
      content ? keepMenuInViewport(content, layerCollisionPadding, layerCollisionPadding) : undefined,
    [],
  )
