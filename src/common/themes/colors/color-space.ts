/**
 * Converts colours between screen bytes, Display P3 and OKLCH, and fits those that the screen
 * lacks into its range. The matrices work on linear light, so encoded channels go through
 * `linearize` first and through `encode` last. Both ways to bytes lower the chroma at a fixed
 * lightness and hue until the channels fit, and clamp only what is left after that.
 */
type Triple = [number, number, number]

/** Red, green and blue of the screen, 0 to 255. */
export type SrgbBytes = Triple

const clampUnit = (value: number) => Math.min(1, Math.max(0, value))

const encode = (linear: number) => (linear <= 0.0031308 ? 12.92 * linear : 1.055 * linear ** (1 / 2.4) - 0.055)

export const linearize = (encoded: number) =>
  encoded <= 0.04045 ? encoded / 12.92 : ((encoded + 0.055) / 1.055) ** 2.4

/**
 * The inner clamp keeps negative light out of the fractional power, which would give NaN; the
 * outer one takes care of rounding at the ends.
 */
const toBytes = (linear: Triple): SrgbBytes => {
  const [red, green, blue] = linear.map((channel) => Math.round(clampUnit(encode(clampUnit(channel))) * 255))
  return [red!, green!, blue!]
}

/**
 * The slack forgives rounding in the matrices, without which white or a pure primary could count
 * as outside.
 */
const isWithin = (linear: Triple, slack: number) => linear.every((channel) => channel >= -slack && channel <= 1 + slack)

function oklchToLinearSrgb(lightness: number, chroma: number, hue: number): Triple {
  const angle = (hue * Math.PI) / 180
  const a = chroma * Math.cos(angle)
  const b = chroma * Math.sin(angle)
  // Cubing undoes the cube root in `linearSrgbToOklab`; the two functions have to change together.
  const l = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3
  const m = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3
  const s = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3
  return [
    4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s,
    -1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s,
    -0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s,
  ]
}

function linearSrgbToOklab([red, green, blue]: Triple): Triple {
  const l = Math.cbrt(0.4122214708 * red + 0.5363325363 * green + 0.0514459929 * blue)
  const m = Math.cbrt(0.2119034982 * red + 0.6806995451 * green + 0.1073969566 * blue)
  const s = Math.cbrt(0.0883024619 * red + 0.2817188376 * green + 0.6299787005 * blue)
  return [
    0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s,
    1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s,
    0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s,
  ]
}

/** Colours that the screen lacks lose chroma until it has them; lightness and hue stay. */
export function oklchToSrgbBytes(lightness: number, chroma: number, hue: number): SrgbBytes {
  let linear = oklchToLinearSrgb(lightness, chroma, hue)
  // A theme file may name any number, and no colour has more than 1.
  for (let reduced = Math.min(chroma, 1); !isWithin(linear, 0.0001) && reduced > 0;) {
    reduced -= 0.002
    linear = oklchToLinearSrgb(lightness, Math.max(0, reduced), hue)
  }
  return toBytes(linear)
}

/** Lightness, chroma and hue. */
function oklabToOklch([lightness, a, b]: Triple): Triple {
  const chroma = Math.hypot(a, b)
  // Close to grey the angle is mere rounding noise, so chroma and hue become 0. Otherwise the hue
  // is brought into 0 to 360: -90 degrees turn into 270.
  return chroma < 0.0001 ? [lightness, 0, 0] : [lightness, chroma, ((Math.atan2(b, a) * 180) / Math.PI + 360) % 360]
}

export function displayP3ToOklch(red: number, green: number, blue: number): Triple {
  // Display P3 shares the transfer curve of sRGB, so `linearize` serves both. The matrix below may
  // leave 0 to 1: pure red gives about 1.225, -0.042 and -0.020.
  const [r, g, b] = [red, green, blue].map((component) => linearize(clampUnit(component))) as Triple
  const [lightness, chroma, hue] = oklabToOklch(
    linearSrgbToOklab([
      1.2249401763 * r - 0.2249401763 * g,
      -0.0420569547 * r + 1.0420569547 * g,
      -0.0196375546 * r - 0.0786360456 * g + 1.0982736002 * b,
    ]),
  )
  return [clampUnit(lightness), chroma, hue]
}

export function displayP3ToSrgbBytes(red: number, green: number, blue: number): SrgbBytes {
  const [lightness, chroma, hue] = displayP3ToOklch(red, green, blue)
  const at = (candidate: number) => oklchToLinearSrgb(lightness, candidate, hue)
  if (isWithin(at(chroma), 0.000001)) return toBytes(at(chroma))

  // Halves the range between grey, which is taken to fit, and the full chroma, which doesn't.
  // After 24 steps the gap is the chroma divided by 2 ** 24.
  let inside = 0
  let outside = chroma
  for (let step = 0; step < 24; step++) {
    const middle = (inside + outside) / 2
    if (isWithin(at(middle), 0.000001)) inside = middle
    else outside = middle
  }
  // `inside` is the largest chroma found to fit, while `outside` would still be beyond the range.
  return toBytes(at(inside))
}

export const srgbBytesToOklch = (red: number, green: number, blue: number): Triple =>
  oklabToOklch(linearSrgbToOklab([red, green, blue].map((byte) => linearize(byte / 255)) as Triple))
