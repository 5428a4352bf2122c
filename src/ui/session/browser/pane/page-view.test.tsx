/*
 * Renders `PageView` in a browser with a stub host and checks the size of its canvas, first after
 * a frame and then after the pane alone has changed.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import type { HostAgentBrowser } from '#contract/desktop-channels/agent-browser.ts'
import type { PageFrame } from '#common/browser/pages.ts'
import { createChannel } from '#ui/shell/testing/test-window.tsx'
import { PageView } from './page-view.tsx'

/**
 * The view decodes what it gets and skips a frame that fails, so this must be a real JPEG. The
 * data URL's prefix is cut off because the view adds its own.
 */
function paint(width: number, height: number): PageFrame {
  const page = Object.assign(document.createElement('canvas'), { width, height })
  return { data: page.toDataURL('image/jpeg').split(',')[1]!, width, height }
}

test('a page that is larger than its pane fits it, also when the pane changes and the page paints nothing', async () => {
  const frames = createChannel<{ id: string; frame: PageFrame }>()
  const nothing = async () => {}
  const host = {
    show: nothing,
    takeFrame: nothing,
    onFrame: frames.on,
  } as Partial<HostAgentBrowser> as HostAgentBrowser
  const inPane = (width: number) => (
    <div style={{ display: 'grid', width, height: 400 }}>
      <PageView host={host} tabId="t" label="Shop" dialog={null} choice={null}>
        {null}
      </PageView>
    </div>
  )
  const screen = await render(inPane(200))
  const picture = () => {
    const { width, height } = screen.container.querySelector('canvas')!.getBoundingClientRect()
    return [width, height]
  }
  // The scale is min(1, 200/800, 400/400) = 0.25, which gives 200 by 100.
  frames.send({ id: 't', frame: paint(800, 400) })
  await expect.poll(picture).toEqual([200, 100])
  // No second frame follows, so only the resize can bring the scale to 0.5.
  await screen.rerender(inPane(400))
  await expect.poll(picture).toEqual([400, 200])
})
