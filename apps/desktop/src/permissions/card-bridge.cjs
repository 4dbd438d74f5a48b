// The bridge script of the permission card. It runs sandboxed, where nothing but `electron` can be required.
const { ipcRenderer } = require('electron')

window.addEventListener('DOMContentLoaded', () => {
  document.getElementById('row')?.addEventListener('mousedown', (event) => {
    event.preventDefault()
    ipcRenderer.send('orvanel:drag-app', dragPicture())
  })
  document.getElementById('close')?.addEventListener('click', () => ipcRenderer.send('orvanel:close-card'))
})

ipcRenderer.on('orvanel:permission-granted', () => {
  const headline = document.getElementById('headline')
  if (headline) headline.textContent = headline.dataset.granted ?? ''
  document.body.dataset.granted = 'true'
})

/** What hangs on the pointer during the drag: a row like those of the list that it goes into. */
function dragPicture() {
  const [width, height] = [200, 44]
  const scale = Math.max(2, window.devicePixelRatio)
  const canvas = Object.assign(document.createElement('canvas'), { width: width * scale, height: height * scale })
  const pen = canvas.getContext('2d')
  const icon = document.getElementById('icon')
  if (!pen || !(icon instanceof HTMLImageElement)) return ''

  pen.scale(scale, scale)
  pen.roundRect(0.5, 0.5, width - 1, height - 1, 7)
  pen.fillStyle = '#fff'
  pen.fill()
  pen.strokeStyle = '#0002'
  pen.stroke()
  pen.drawImage(icon, 10, 8, 28, 28)
  pen.fillStyle = '#1d1d1f'
  pen.font = '600 13px system-ui'
  pen.textBaseline = 'middle'
  pen.fillText('墨萤', 46, 22)
  return canvas.toDataURL('image/png')
}
