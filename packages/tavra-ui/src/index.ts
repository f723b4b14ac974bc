/** What the web vault and the browser extension show alike. Load `tokens.css` once beside it. */
export { BrandTile } from './BrandTile.tsx'
export * from './copy.ts'
export { type Mosaic, mosaicFor, mosaicKey } from './mosaic.ts'
export { Orb } from './Orb.tsx'
