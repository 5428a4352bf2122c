import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { providerLinkRules } from './link-rules.ts'

test('a task is found by any spelling of its issue, which is stored as an issue whatever the caller took it for', () => {
  using folder = temporaryFolder()
  const db = openAppDatabase(join(folder.path, 'app.db'), { linkRules: providerLinkRules })
  const task = db.createTask({ name: 'Fix it', prompt: 'Fix it' })
  db.attachTaskLink(
    task.id,
    { kind: 'url', provider: 'github', url: 'https://github.com/Acme/App/issues/1', identifier: '1' },
    {},
  )

  const other = 'https://www.github.com/acme/app/issues/1#issuecomment-2'
  expect(db.listTaskLinks(task.id)).toMatchObject([{ link: { kind: 'issue' } }])
  expect(db.getLinkedTaskHistory('issue', [other], {}).get(other)).toMatchObject([{ id: task.id }])
  db.close()
})
