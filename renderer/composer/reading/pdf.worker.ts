// Must come first: the library runs as soon as it is imported.
import './pdfMemory.ts';
import 'pdfjs-dist/build/pdf.worker.min.mjs';
