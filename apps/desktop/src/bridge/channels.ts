/** What each member of the page's `orvanelDesktop` does. The updater's three join them when the framework is ready. */
import { z } from 'zod'
import { openSession, readAccessKey } from '../backend/session.ts'
import { createLinkPreview } from '../net/link-preview.ts'
import { createMediaFetch } from '../net/media-fetch.ts'
import { cardOpener } from '../permissions/card.ts'
import { relaunchArguments } from '../permissions/deep-links.ts'
import { readPermissions, type SettingsOpenerOptions, settingsOpener } from '../permissions/permissions.ts'
import type { Shell } from '../shell.ts'
import type { Bridge, Channels } from './bridge.ts'
import { browserChannels } from './browser-channels.ts'
import { chooseFolder, openFile, openMcpConfig, saveFile, showItemInFolder } from './files.ts'

/**
 * Throws for anything but a string, which the page sees as a failed request.
 */
const text = (value: unknown) => z.string().parse(value)

/**
 * The groups are merged into one record, so names must differ between them: a later group would
 * silently replace an earlier one's handler.
 */
export function openChannels(bridge: Bridge, shell: Shell): void {
  bridge.answer({
    ...pageChannels(shell),
    ...permissionChannels(shell),
    ...fileChannels(shell),
    ...voiceChannels(shell),
    ...browserChannels(shell),
  })
  bridge.listen({
    async console(_page, level, line) {
      // Only the started server knows all the secrets that the log must leave out.
      await shell.backend
      // Lines from the page wait until the server has started. If the start fails, the `await`
      // above throws and they are not logged.
      shell.shellLog.log(`[renderer:${level}] ${line}`)
    },
  })
}

function pageChannels({ framework, launch, backend }: Shell): Channels {
  const { app, net, nativeImage, clipboard, ClipboardItem } = framework
  // Made once when the channels open, and shared by all requests.
  const linkPreview = createLinkPreview(createMediaFetch(net))
  return {
    async session() {
      const { url } = await backend
      // The key is read for every session and stays on this side: the page receives only the
      // address, the token and the version.
      const session = await openSession({ apiUrl: url, accessKey: await readAccessKey(launch.dataDir) })
      return { ...session, version: launch.version }
    },
    captureWindow: async (page) => (await page.capturePage()).toDataURL(),
    async copyImage(_page, bytes) {
      if (!(bytes instanceof Uint8Array) || bytes.length === 0) return false
      const image = nativeImage.createFromBuffer(Buffer.from(bytes))
      // Electron answers bytes that it can't decode with an empty image, not an error.
      if (image.isEmpty()) return false
      const png = new Blob([new Uint8Array(image.toPNG())], { type: 'image/png' })
      await clipboard.write([new ClipboardItem({ [png.type]: png })])
      return true
    },
    linkPreview: (_page, url) => linkPreview(url),
    loginAtStartup(_page, openAtLogin) {
      // Any other value changes nothing and only asks. The answer is read back from the system, so
      // it is the state in force and not the one requested.
      if (typeof openAtLogin === 'boolean') app.setLoginItemSettings({ openAtLogin })
      return app.getLoginItemSettings().openAtLogin
    },
  }
}

function permissionChannels({ framework, probe, exit }: Shell): Channels {
  const { app, shell, desktopCapturer, systemPreferences } = framework
  const system: Omit<SettingsOpenerOptions, 'openCard'> = {
    isGranted: (permission) => readPermissions(systemPreferences)[permission],
    // The thumbnails are a single pixel, which keeps the capture small.
    requestScreen: () => desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width: 1, height: 1 } }),
    openExternal: (url, options) => shell.openExternal(url, options),
  }
  // A probe replaces the three system functions together, but `openCard` comes last and so is
  // always the framework's.
  const openSettings = settingsOpener({ ...(probe ?? system), openCard: cardOpener(framework) })
  return {
    permissions: () => readPermissions(systemPreferences),
    openPermission: (_page, name) => openSettings(name),
    restart(_page, permissionPage) {
      // `relaunch` only arranges the next start, which happens once this process exits, so `exit`
      // must follow. The first argument is the executable, which Electron adds itself.
      app.relaunch({ args: relaunchArguments(permissionPage, process.argv.slice(1)) })
      exit(0)
    },
  }
}

function fileChannels({ framework, launch, mainWindow, probe }: Shell): Channels {
  const { app, dialog, shell } = framework
  return {
    // The dialog needs a parent, so the main window is opened if there is none.
    chooseFolder: async () => chooseFolder(probe ?? dialog, mainWindow.current ?? (await mainWindow.open())),
    openMcpConfig: () => openMcpConfig(launch.dataDir, probe ?? shell),
    // The name may be left out, as a "~/" path opens in place without it. For an address, the
    // empty name is refused as no document.
    openFile: (_page, source, name) => openFile(text(source), text(name ?? ''), launch.storageDir, probe ?? shell),
    saveFile: (_page, url, name) => saveFile(text(url), text(name), app.getPath('downloads')),
    showItemInFolder: (_page, path) => showItemInFolder(text(path), shell),
  }
}

function voiceChannels({ voice }: Shell): Channels {
  return {
    voiceModel: () => voice.status(),
    downloadVoiceModel: (page) =>
      voice.download((done, total) => {
        // The download outlives the window that asked for it.
        if (!page.isDestroyed()) page.send('orvanel:voice-progress', done, total)
      }),
    // Arguments of the wrong type are replaced by empty ones and not refused.
    transcribe: (_page, wav, words) =>
      voice.transcribe(wav instanceof Uint8Array ? wav : new Uint8Array(), typeof words === 'string' ? words : ''),
  }
}
