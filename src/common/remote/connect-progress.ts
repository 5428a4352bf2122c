/** The steps of a connect, in the order in which a first one takes them. */
export const connectStages = [
  'detecting',
  'authenticating',
  'probing',
  'downloading',
  'uploading',
  'extracting',
  'starting',
  'waiting-lock',
  'tunneling',
  'updating',
] as const

export type ConnectStage = (typeof connectStages)[number]

export const isConnectStage = (value: unknown): value is ConnectStage => connectStages.some((stage) => stage === value)

/** How far a connect is. The bytes are those of an upload. */
export interface StageProgress {
  stage: ConnectStage
  bytesDone?: number
  bytesTotal?: number
}
