import { afterEach } from 'vitest'
import { picturePages, printPageReports, takePageReports } from './kit/page-report.ts'

afterEach(async ({ task }) => {
  const hasFailed = task.result?.state === 'fail'
  // After a time-out the pages are still there.
  if (hasFailed) await picturePages()
  const reports = takePageReports()
  if (hasFailed) printPageReports(task.name, reports)
})
