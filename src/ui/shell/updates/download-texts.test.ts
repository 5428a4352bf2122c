/*
 * Checks the percentage, size line and time left that a download report is turned into, with the
 * English texts.
 */
import { expect, test } from 'vitest'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { describeDownloadProgress } from './download-texts.ts'

const mb = 1024 * 1024
const describe = (transferred: number, total: number, bytesPerSecond: number | null) =>
  describeDownloadProgress(t, { version: '2', phase: 'downloading', progress: { transferred, total, bytesPerSecond } })

// The times sit at the edges of the rounding: half a second becomes 5 seconds, 57 seconds become 1
// minute and 90 seconds become 2.
test.each([
  [40 * mb, 100 * mb, 2 * mb, 40, '40 MB of 100 MB, 2 MB/s', '30 seconds left'],
  [99 * mb, 100 * mb, 2 * mb, 99, '99 MB of 100 MB, 2 MB/s', '5 seconds left'],
  [0, 57 * mb, mb, 0, '0 MB of 57 MB, 1 MB/s', '1 minute left'],
  [0, 90 * mb, mb, 0, '0 MB of 90 MB, 1 MB/s', '2 minutes left'],
  [mb, 2 * mb, null, 50, '1 MB of 2 MB', null],
  [mb, 0, mb, null, null, null],
])('%d of %d bytes at %s', (transferred, total, rate, percent, sizeLine, timeLeft) => {
  expect(describe(transferred, total, rate)).toMatchObject({ percent, sizeLine, timeLeft })
})
