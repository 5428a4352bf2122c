/*
 * Checks in a real browser which editors the control offers and what its automatic choice is
 * called, with test answers for the backend and the native shell.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { DefaultEditorControl } from './default-editor.tsx'

test('a window that shows another machine offers the editors of this computer', async () => {
  // The backend knows no editors and the native shell knows Zed, so the option can only come from
  // the shell.
  await openTestWindow({
    pages: { dashboard: DefaultEditorControl },
    client: { app: { getInstalledEditors: async () => [] } },
    native: {
      bindingKind: 'remote',
      shell: { getInstalledEditors: async () => [{ id: 'zed', name: 'Zed' }] } as never,
    },
  })
  await page.getByRole('combobox').click()
  await expect.element(page.getByRole('option', { name: 'Zed', exact: true })).toBeVisible()
})

test('the automatic choice names the editor that files open in', async () => {
  await openTestWindow({
    pages: { dashboard: DefaultEditorControl },
    client: {
      app: {
        getInstalledEditors: async () => ['VS Code', 'Zed'].map((name) => ({ id: name.toLowerCase(), name })),
        // Setting values are stored as JSON, hence the inner quotes. The id matches the
        // lower-cased name `zed`.
        getSettings: async () => [{ key: 'editor.lastUsed', value: '"zed"' }],
      },
    },
  })
  await expect.element(page.getByRole('combobox')).toHaveTextContent('Automatic (Zed)')
})
