/*
 * Plays through one story in a window bound to another machine: the host's theme is first offered
 * for install, then for replacement once this computer has its own version. The fake bridge and
 * the fake back end answer separately, which shows whose themes the page reads.
 */
import { expect, test } from 'vitest'
import type { ListedFamily } from '#common/themes/theme-listing.ts'
import { createChannel, openTestWindow } from '../../testing/test-window.tsx'
import themeChangesHost from '../list/theme-changes.host.tsx'
import { familyOf, listingOf, themeOf } from '../testing/listed-themes.ts'
import { ThemeSettings } from './theme-settings.tsx'

test("a window on another machine lists this computer's themes, and asks before the host's replaces one", async () => {
  const onHost = familyOf('harbor', [themeOf('harbor', 'dark', { brand: '0.7 0.1 30' })], { contentHash: 'host' })
  // Stands for this computer's folder. `list` reads it on each call, so assigning it changes what
  // the next read gives.
  let here: ListedFamily[] = []
  const changed = createChannel<void>()
  const unused = () => Promise.reject(new Error('not part of this story'))
  const { screen } = await openTestWindow({
    address: '/settings/appearance',
    pages: { 'settings-appearance': ThemeSettings },
    hosts: [themeChangesHost],
    client: { app: { listUserThemes: async () => listingOf(onHost), readUserThemeFile: async () => 'text' } },
    native: {
      bindingKind: 'remote',
      themes: {
        list: async () => listingOf(...here),
        capabilities: async () => ({ folder: '/themes', trash: true, gallery: false, taskSharing: false }),
        // No file came from a host, so the local copy is treated as the person's own.
        hostOwned: async () => [],
        async installFromHost(_text, file, options) {
          // The first attempt carries no `replace` and is turned down, which brings up the
          // question; the second, after the answer, goes through.
          if (!(options as { replace?: boolean }).replace) return { status: 'exists', file }
          here = [onHost]
          return { status: 'installed', file }
        },
        onChanged: changed.on,
        rescan: unused,
        openFolder: unused,
        trash: unused,
        gallery: unused,
        installGallery: unused,
        read: unused,
        adoptForHost: unused,
      },
    },
  })
  await expect.element(screen.getByText('Not on this computer yet.')).toBeVisible()
  await expect.element(screen.getByText('Browse the gallery')).not.toBeInTheDocument()

  here = [familyOf('harbor', [themeOf('harbor')], { contentHash: 'mine' })]
  // Until this signal the window still holds the empty list that it read at the start.
  changed.send()
  await screen.getByRole('button', { name: 'Replace' }).click()
  await screen.getByRole('alertdialog').getByRole('button', { name: 'Replace' }).click()
  // The installed family has the host's content hash, so no offer is left and the section goes
  // away.
  await expect.element(screen.getByText('Themes on')).not.toBeInTheDocument()
  expect(here).toEqual([onHost])
})
