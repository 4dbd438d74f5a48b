/**
 * An extension is somebody else's MCP server or skill package. A source is inspected, which gives a plan for each
 * thing found in it; pages and models see the plan's candidate; installing a candidate gives the record.
 */
import type { Kind } from '#core/db/store.ts'
import { sha256Hex } from '#core/util/hash.ts'
import type { LocalEntry, McpEntry, RemoteEntry } from '../mcp/config/entries.ts'

/** The record kind of `InstalledExtension`. */
export const EXTENSIONS: Kind<InstalledExtension> = 'installed-extensions'

export const EXTENSION_KINDS = ['mcp', 'skill'] as const
type ExtensionKind = (typeof EXTENSION_KINDS)[number]

interface Described {
  name: string
  description: string
  kind: ExtensionKind
  /** A repository's address, a file's or folder's path, or a remote server's origin. */
  source: string
  /** A commit id, a content hash, or "remote". */
  version: string
  /** The extension's folder inside the source, empty for the top. For an imported server, the project's folder. */
  subpath: string
}

/** What an inspection has found. */
export interface Find extends Described {
  /** The staged copy of the source, or the folder of an imported configuration. */
  root: string
  /** A server's entry. It may hold keys. */
  config?: McpEntry
  /** The server's name in its source. */
  originalId?: string
  /** Which configuration file the server is from: another agent program's own settings, or any other. It runs where it is. */
  imported?: 'program' | 'file'
  /** The commit was asked for by its id, and may be in no branch. */
  pinned?: true
}

export interface InstallPlan extends Find {
  /** The candidate's id. */
  id: string
  /** The names of what the user has to fill in. */
  requirements: string[]
}

export interface CandidateRecord extends Described, Pick<InstallPlan, 'id' | 'requirements'> {
  /** A local server's program, or "http" or "sse". */
  runtime?: string
  /** The origin of a remote server's address, which gets the user's keys. */
  address?: string
  origin?: 'chat'
}

/** A record as pages and models see it: its `requirements` are only those that are still missing. */
export interface Candidate extends CandidateRecord {
  /** What a server would be started or connected with, without keys. Absent for one that the user has set up elsewhere. */
  entry?: Pick<LocalEntry, 'command' | 'args' | 'env'> | Pick<RemoteEntry, 'url' | 'headers'>
  /** The requirements whose values the installed version has. */
  savedCredentials?: string[]
}

/** An installed extension. Its id is the plan's identity. */
export interface InstalledExtension extends CandidateRecord {
  path: string
  enabled: boolean
  installedAt: string
  /** A server's name in `mcp.json`. */
  connectionId?: string
  /** Whatever has changed in a local server's folder since then is its program's own. */
  builtAt?: string
  /** The hash of a skill's folder, as it was installed. */
  contentHash?: string
  /** The folder of a skill's previous version, which the user had edited. */
  backupPath?: string
  modifiedAt?: string
}

/** An id that all versions of one extension share. */
export function identityOf({ kind, source, subpath, originalId }: Find): string {
  return sha256Hex(JSON.stringify([kind, source, subpath, originalId])).slice(0, 24)
}

export function isEnabledSkill({ kind, enabled }: InstalledExtension): boolean {
  return kind === 'skill' && enabled
}
