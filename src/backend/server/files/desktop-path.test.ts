import { expect, test } from 'vitest'
import { fromWindowsPath } from './desktop-path.ts'

test.each([
  [String.raw`\\wsl$\Ubuntu\home\ada\a b.png`, '/home/ada/a b.png'],
  [String.raw`\\wsl.localhost\ubuntu`, '/'],
  [String.raw`\\wsl$\Debian\home\ada`, null],
  [String.raw`\\server\share\a.png`, null],
])('inside the distribution Ubuntu, %s is %s', async (path, expected) => {
  expect(await fromWindowsPath(path, 'Ubuntu')).toBe(expected)
})
