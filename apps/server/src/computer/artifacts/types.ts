/** An artifact is what an agent shows the user as a card: a file, something it wrote, or a running command's output. */
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

export interface Artifact {
  /** Derived from what is presented and where, so that presenting it again finds the same card. */
  id: string
  /** Written content counts as a file. */
  kind: 'file' | 'command'
  agentId: string
  threadId: string | null
  /** The task of the latest presentation. */
  taskId: string | null
  title: string
  mime: string
  /** A file's path, "content:<kind>", "content:code:<language>", or the id of a command's run. */
  source: string
  /** The newest version's number; for a command it stays 0. */
  currentVersion: number
  createdAt: string
  updatedAt: string
}

export interface ArtifactVersion {
  version: number
  sha256: string
  size: number
  createdAt: string
}

/** Where a presentation comes from. The runs of one routine share their artifacts. */
export interface ArtifactContext {
  agentId: string
  threadId?: string | null
  taskId?: string | null
  routineId?: string | null
}

export interface Presented {
  artifact: Artifact
  version: ArtifactVersion
  /** False when the bytes were those of the newest version. */
  added: boolean
  /** The version that was the newest until now. */
  previous?: ArtifactVersion
}

export type ContentKind = 'web' | 'svg' | 'mermaid' | 'markdown' | 'code'

/** Both ends belong to the range. */
export interface ByteRange {
  start: number
  end: number
}

export class ArtifactNotFoundError extends AppError {
  constructor(message: string = zhCN.artifacts.notFound) {
    super(message, 404, 'ARTIFACT')
  }
}

export class ArtifactRefusedError extends AppError {
  constructor(message: string, status = 400) {
    super(message, status, 'ARTIFACT')
  }
}

export class ArtifactDamagedError extends AppError {
  constructor() {
    super(zhCN.artifacts.damaged, 409, 'ARTIFACT')
  }
}
