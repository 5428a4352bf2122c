import { expect, test } from 'vitest'
import { parseWslDriveMounts, windowsPathToWsl } from './wsl-paths.ts'

const mounts = String.raw`/dev/sdc / ext4 rw,relatime 0 0
C:\134 /mnt/c 9p rw,noatime,aname=drvfs;path=C:\;uid=1000;symlinkroot=/mnt/,trans=fd 0 0
drvfsa /mnt/my\040disk virtiofs rw,aname=drvfs;path=e:\134;uid=1000 0 0
D: /mnt/d drvfs rw 0 0
F:\134 /mnt/f drvfs rw 0 0
G:\134 /mnt/g 9p rw,aname=other;path=G:\ 0 0
none /broken`

test('the mount table tells where the drives of Windows are', () => {
  expect(Object.fromEntries(parseWslDriveMounts(mounts))).toEqual({
    C: '/mnt/c',
    E: '/mnt/my disk',
    D: '/mnt/d',
    F: '/mnt/f',
  })
})

test.each([
  [String.raw`C:\code\a b.ts`, '/mnt/c/code/a b.ts'],
  ['e:/x', '/mnt/my disk/x'],
  [String.raw`C:\..\x`, null],
  [String.raw`X:\x`, null],
  [String.raw`\\wsl.localhost\Ubuntu\home\u`, '/home/u'],
  [String.raw`\\wsl$\ubuntu`, '/'],
  [String.raw`\\wsl$\Debian\home\u`, null],
  [String.raw`\\server\share\a.png`, null],
  ['/home/u', null],
])('inside the distribution ubuntu, %s is %s', (path, expected) => {
  expect(windowsPathToWsl(path, { drives: parseWslDriveMounts(mounts), distro: 'ubuntu' })).toBe(expected)
})
