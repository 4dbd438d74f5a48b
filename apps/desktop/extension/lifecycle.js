const ALARM = 'orvanel-browser-connect'

/**
 * Chrome puts an idle worker to sleep. An alarm wakes it every minute, so that it finds the app once that has started.
 * @param {typeof chrome} api
 */
export function browserLifecycle(api) {
  const ensureAlarm = () => {
    api.alarms
      .get(ALARM)
      .then((alarm) => (alarm ? undefined : api.alarms.create(ALARM, { periodInMinutes: 1 })))
      .catch(() => {})
  }
  api.runtime.onStartup.addListener(ensureAlarm)
  api.runtime.onInstalled.addListener(ensureAlarm)
  // Chrome wakes a worker only for events that it listens to.
  api.alarms.onAlarm.addListener(() => {})
  ensureAlarm()
}
