/*
 * Renders a sleeping mascot in the browser and presses it twice, to show that the end of an
 * interrupted startle doesn't put it back to sleep.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { Mascot } from './mascot.tsx'

const nextFrame = () => new Promise(requestAnimationFrame)

test('a sleeper that is poked twice in a row stays awake until the second startle is over', async () => {
  const { container } = await render(<Mascot mood="asleep" size={60} />)
  const mood = () => container.querySelector<HTMLElement>('.orv')?.dataset.mood
  const poke = () => {
    const press = new PointerEvent('pointerdown', { bubbles: true, button: 0 })
    container.querySelector('.orv-hit')!.dispatchEvent(press)
    const [startle] = container.querySelector('.orv-poke')!.getAnimations()
    // Paused, the startle can't run out by itself, so the test alone decides when it ends.
    startle!.pause()
    return startle!
  }
  await expect.poll(mood).toBe('asleep')
  poke()
  await expect.poll(mood).toBe('idle')
  const second = poke()
  // Whatever the first animation's end might set off gets two frames to show before the mood is
  // read.
  await nextFrame()
  await nextFrame()
  expect(mood()).toBe('idle')
  second.finish()
  await expect.poll(mood).toBe('asleep')
})
