import { expect, test } from 'vitest'
import bootScript from '#ui/public/boot-theme.js?raw'
import { bundleBootTheme } from './bundle-boot-theme.ts'

test('the boot script is made from the rules that the page itself follows', async () => {
  // The formatter moves semicolons.
  const withoutBreaks = (text: string) => text.replaceAll(/[;\s]/g, '')
  // Else `node print-boot-theme.ts > ../../../public/boot-theme.js` makes it anew.
  expect(withoutBreaks(bootScript)).toBe(withoutBreaks(await bundleBootTheme()))
})
