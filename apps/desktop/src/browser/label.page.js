/**
 * @param {string} data
 * @param {string} mediaType
 * @param {{n: number, x: number, y: number, w: number, h: number}[]} boxes
 * @param {number} pageWidth
 */
export default async function paintLabels(data, mediaType, boxes, pageWidth) {
  const image = new Image()
  image.src = `data:${mediaType};base64,${data}`
  await image.decode()
  const canvas = document.createElement('canvas')
  canvas.width = image.naturalWidth
  canvas.height = image.naturalHeight
  const pen = /** @type {CanvasRenderingContext2D} */ (canvas.getContext('2d'))
  pen.drawImage(image, 0, 0)
  const density = image.naturalWidth / pageWidth
  pen.scale(density, density)
  pen.font = 'bold 11px -apple-system, sans-serif'
  pen.textBaseline = 'middle'
  pen.lineWidth = 1
  pen.strokeStyle = 'rgba(214,51,108,.8)'

  /** @type {(colour: string, ...shape: [number, number, number, number, number]) => void} */
  const fillRounded = (colour, ...shape) => {
    pen.fillStyle = colour
    pen.beginPath()
    pen.roundRect(...shape)
    pen.fill()
  }
  for (const { n, x, y, w, h } of boxes) {
    pen.strokeRect(x - 0.5, y - 0.5, w + 1, h + 1)
    const [left, top] = [Math.max(0, x), Math.max(0, y - 12)]
    const [width, height] = [pen.measureText(`${n}`).width + 6, 13]
    fillRounded('#fff', left - 1, top - 1, width + 2, height + 2, 4)
    fillRounded('#d6336c', left, top, width, height, 3)
    pen.fillStyle = '#fff'
    pen.fillText(`${n}`, left + 3, top + height / 2)
  }
  return canvas.toDataURL('image/jpeg', 0.7).split(',')[1]
}
