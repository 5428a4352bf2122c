/*
 * Fills fresh stacks with handlers and checks which one a request reaches: by order and host in
 * the first test, by the elements that layers stand in, in the second.
 */
import { expect, test } from 'vitest'
import { layerDeclined, LayerStack } from './layer-stack.ts'

test('the topmost layer answers alone, and base layers stay at the bottom', () => {
  const stack = new LayerStack()
  const asked: string[] = []
  const push = (name: string, options = {}, answer?: unknown) =>
    stack.push(
      () => {
        asked.push(name)
        return answer
      },
      undefined,
      options,
    )
  expect(stack.dispatch('escape')).toBe(false)
  expect(stack.dispatchIn('window', 'escape')).toBe('none')

  // The stack ends up as base, panel, menu: `base` goes underneath though it is pushed last.
  push('panel')
  const removeTop = push('menu', { host: 'window' }, layerDeclined)
  push('base', { base: true })
  // The menu declines and panel isn't asked in its place.
  expect(stack.dispatch('escape')).toBe(false)
  expect(stack.dispatchIn('window', 'escape')).toBe('declined')
  removeTop()
  // Removing twice must not take panel away too.
  removeTop()
  expect(stack.dispatch('escape')).toBe(true)
  expect(asked).toEqual(['menu', 'menu', 'panel'])
  expect(stack.size).toBe(2)
})

test('a place in the page finds the layers in it, and the one around a target elsewhere', () => {
  const stack = new LayerStack()
  const create = () => document.createElement('div')
  const [pane, layer, popover, target] = [create(), create(), create(), create()]
  pane.append(layer)
  popover.append(target)
  // Without a scope this layer is never found by place.
  stack.push(() => {})
  stack.push(
    () => layerDeclined,
    () => popover,
  )
  // The popover lies outside `pane`, so only a target inside it leads there.
  expect(stack.dispatchWithin(pane, 'escape')).toBe('none')
  expect(stack.dispatchWithin(pane, 'escape', target)).toBe('declined')
  stack.push(
    () => {},
    () => layer,
  )
  expect(stack.dispatchWithin(pane, 'escape')).toBe('taken')
  expect(stack.hasLayerWithin(popover)).toBe(true)
})
