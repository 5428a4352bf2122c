import { parseJson, recordOf } from '#common/json/read.ts'
import { messageChunk, userChunk } from '#backend/agents/adapters/shared/transcript-updates.ts'
import type { TranscriptReader } from '#backend/storage/search/documents/transcript-reader.ts'
import { translateV2Entry } from './sessions-v2.ts'

/** A legacy document is written with one member to a line, and two members of each exchange hold all that was said. */
const spokenMember = /^ {8}("(?:request_message|response_text)": ".*"),?\r?$/s

export const auggieTranscriptReader: TranscriptReader = {
  parseLine(line) {
    const member = spokenMember.exec(line)?.[1]
    return member ? parseJson(`{${member}}`) : line.startsWith('{"') ? parseJson(line) : undefined
  },
  translateLine: (record) => [
    ...userChunk(recordOf(record)?.request_message),
    ...messageChunk(recordOf(record)?.response_text),
    ...translateV2Entry(record),
  ],
}
