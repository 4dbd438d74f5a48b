// Shows the extension's offer page for two seconds at each focus change.
addEventListener('focusin', () => {
  const offer = document.createElement('iframe')
  offer.src = chrome.runtime.getURL('offer.html')
  document.body.append(offer)
  setTimeout(() => offer.remove(), 2000)
})
