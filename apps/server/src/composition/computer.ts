/*
 * Builds what agents use to run commands, see a screen, browse, search and read transcripts. The
 * configuration picks where commands run, while the host supplies the desktop, the voice engine
 * and replacements for single parts. `buildComputer` waits for the command service and then puts
 * the other groups next to it; they don't depend on one another, only on the core, the chat and
 * the host.
 */
import { Artifacts } from '#computer/artifacts/artifacts.ts'
import { BrowserService } from '#computer/browser-worker/service.ts'
import { type DesktopBackend, NullDesktop } from '#computer/desktop/backend.ts'
import { CompletionDelivery } from '#computer/desktop/delivery.ts'
import { DesktopSessions } from '#computer/desktop/sessions.ts'
import { createHostComputer } from '#computer/host/mac.ts'
import { DesktopActions } from '#computer/remote/desktop.ts'
import { E2BDesktopComputer } from '#computer/remote/desktop-computer.ts'
import { DockerComputer } from '#computer/remote/docker.ts'
import { SearchService } from '#computer/search/service.ts'
import { ComputerLeases } from '#computer/service/lease.ts'
import { ComputerService, type Provider } from '#computer/service/service.ts'
import { audioPreparer, type PrepareAudio } from '#computer/transcripts/audio.ts'
import { Transcripts } from '#computer/transcripts/service.ts'
import { Translations } from '#computer/transcripts/translations.ts'
import { type Translate, transcriptTranslator } from '#computer/transcripts/translator.ts'
import type { VoiceEngine } from '#computer/transcripts/voice.ts'
import { DEFAULT_OWNER } from '#core/identity.ts'
import type { Chat } from './chat.ts'
import type { Core } from './core.ts'

/** What agents work with on the user's computer and on the web, and where they show what they have made. */
export interface Computer {
  /**
   * Runs on the user's own machine or on a remote one, depending on `computerProvider`.
   */
  computer: ComputerService
  artifacts: Artifacts
  /**
   * Always there, even if the host has no desktop; a `NullDesktop` is behind it then.
   */
  desktop: DesktopSessions
  completionDelivery: CompletionDelivery
  browser: BrowserService
  search: SearchService
  transcripts: Transcripts
  translations: Translations
}

/** What this wing takes of a desktop host. */
export interface ComputerHost {
  /** Without it agents have no screen and no browser tools. */
  desktop?: DesktopBackend
  /** The folder for the desktop's pictures, in place of the user's cache folder. */
  screenshots?: string
  /**
   * Used only by the server's own audio preparer, so it has no effect once `transcriptAudio` is
   * given.
   */
  mediaFetch?: typeof fetch
  /** Without it there is no voice input and no video is transcribed. */
  voice?: VoiceEngine
  /** These two take the place of the server's own. */
  transcriptAudio?: PrepareAudio
  translateTranscript?: Translate
}

export async function buildComputer(built: Core & Chat, host: ComputerHost): Promise<Computer> {
  const artifacts = new Artifacts(built.store, built.config.dataDir, built.events)
  // The `await` comes first in the object, so the desktop and web services are made only after the
  // backend is ready. If that fails, neither of them is built.
  return { computer: await buildService(built), artifacts, ...buildDesktop(built, host), ...buildWeb(built, host) }
}

async function buildService(built: Core & Chat): Promise<ComputerService> {
  const { config, store, codex } = built
  // Made once and handed on: with a remote desktop, `DesktopActions` and the computer service have
  // to see the same leases.
  const leases = new ComputerLeases(store)
  const provider: Provider =
    config.computerProvider === 'host'
      ? { name: 'host', backend: await createHostComputer(built) }
      : remoteProvider(built, leases)
  // `native` lets the service reach Codex, which the chat wing has already built.
  return new ComputerService({ config, store, leases, provider, native: codex })
}

/**
 * Called for every provider but `host`. Only `e2b-desktop` is told apart, so any other setting
 * gets Docker, which comes without desktop actions.
 */
function remoteProvider({ config, store }: Core, leases: ComputerLeases): Provider {
  if (config.computerProvider !== 'e2b-desktop') return { name: 'docker', backend: new DockerComputer(config) }
  const backend = new E2BDesktopComputer(config)
  // Works on the same backend object as the provider, so commands and desktop actions reach the
  // same machine.
  const desktop = new DesktopActions({ dataDir: config.dataDir, store, leases, computer: backend })
  return { name: 'e2b-desktop', backend, desktop }
}

function buildDesktop({ events, threads, runner }: Core & Chat, host: ComputerHost) {
  const desktop = new DesktopSessions(host.desktop ?? new NullDesktop(), {
    screenshots: host.screenshots,
    // Tells listeners that there is a new frame, with its agent, type and time. The picture isn't
    // in the event. Frames carry no owner, so the default one is used.
    onFrame: (agentId, { mimeType, at }) => events.publish(DEFAULT_OWNER, 'desktop.frame', { agentId, mimeType, at }),
  })
  // Takes nothing from the host: results are delivered through the chat's threads and runner.
  return { desktop, completionDelivery: new CompletionDelivery({ threads, runner, events }) }
}

/**
 * The host's own audio preparer or translator wins where there is one. `voice` is passed on even
 * if undefined, and the transcripts then have to do without it.
 */
function buildWeb({ config, store, auth, files, models, usage }: Core & Chat, host: ComputerHost) {
  return {
    browser: new BrowserService({ store, config, auth, files }),
    search: new SearchService({ store, config }),
    transcripts: new Transcripts({
      store,
      voice: host.voice,
      prepareAudio: host.transcriptAudio ?? audioPreparer(host.mediaFetch),
    }),
    translations: new Translations(store, host.translateTranscript ?? transcriptTranslator(models, usage)),
  }
}
