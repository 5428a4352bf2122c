/*
 * Draws a changed SVG in a browser of phone size and checks that the caption of the old picture is
 * in view. Each picture is as high as the 600 pixel box around it, so the two can't both fit below
 * one another.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { ChangedFileBody } from './changed-file-body.tsx'

const picture = (color: string) => ({
  kind: 'text' as const,
  text: `<svg xmlns="http://www.w3.org/2000/svg" width="300" height="600"><rect width="300" height="600" fill="${color}"/></svg>`,
})

test('on a phone, both forms of a high picture are scrolled to from their top', async () => {
  await page.viewport(390, 700)
  const Body = () => (
    <div style={{ height: 600 }}>
      <ChangedFileBody repoPath="/shop" source={{}} file={{ path: 'cart.svg' }} />
    </div>
  )
  await openTestWindow({
    pages: { dashboard: Body },
    client: {
      git: {
        getFileContents: async () => [{ path: 'cart.svg', oldContent: picture('red'), newContent: picture('blue') }],
      },
    },
  })
  await expect.element(page.getByText(/^Before/)).toBeInViewport()
  // The viewport keeps its size until it is set again.
  await page.viewport(1000, 700)
})
