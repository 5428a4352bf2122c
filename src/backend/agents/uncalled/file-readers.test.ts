/*
 * Tests two readers against real files in temporary folders: the one that derives an edit's exact
 * change from the disk, and the one that looks up a skill's file.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { fileChangeOfResponse, v2ChangeOfResponse } from './exact-changes.ts'
import { findSkillFile } from './skill-files.ts'

test('an exact change is that of the file on disk, or none', async () => {
  const originalFile = Array.from({ length: 20 }, (_, line) => `${line + 1}\n`).join('')
  using folder = temporaryFolder({ edited: originalFile.replace('10\n', 'ten\n'), windows: 'a\r\n', marked: '\uFEFFa' })
  const changeOf = (name: string, response: object) =>
    fileChangeOfResponse({ filePath: join(folder.path, name), ...response }, 'air')
  expect((await changeOf('edited', { originalFile }))?.content[0]?.hunks).toEqual([
    { oldStart: 7, newStart: 7, lines: [' 7', ' 8', ' 9', '-10', '+ten', ' 11', ' 12', ' 13'] },
  ])
  expect(await changeOf('edited', { type: 'create', content: 'other' })).toBeUndefined()
  // These give no exact change because of a carriage return, a byte order mark and a missing file.
  for (const name of ['windows', 'marked', 'gone']) expect(await changeOf(name, { originalFile })).toBeUndefined()
  // The file is missing, so the hunks come from the response's own content.
  const created = await v2ChangeOfResponse({ filePath: join(folder.path, 'gone'), type: 'create', content: 'a\n' })
  expect(created.content).toMatchObject([{ operation: 'create', hunks: [{ lines: ['+a'] }] }])
})

test('a skill is found by its folder or by the name that it declares, and never by a path', async () => {
  const ofPlugin = 'cwd/.claude/plugins/marketplaces/m/plugins/p/skills/a/SKILL.md'
  const renamed = 'home/.claude/skills/other/SKILL.md'
  using folder = temporaryFolder({
    [ofPlugin]: '',
    'home/.claude/skills/a/SKILL.md': '',
    [renamed]: '---\nname: b\n---',
  })
  const find = (skill: string) => findSkillFile(skill, join(folder.path, 'cwd'), join(folder.path, 'home'))
  // Both files lie in a folder named a and declare no name; the plugin's folders are searched
  // first.
  expect(await find('p:a')).toBe(join(folder.path, ofPlugin))
  // No folder is called b, so this one is found by its declared name.
  expect(await find('b')).toBe(join(folder.path, renamed))
  expect(await find('../skills/a')).toBeUndefined()
})
