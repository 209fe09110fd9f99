// Must come first: the library runs as soon as it is imported.
import '../../../shared/office/preview/pdfMemory.ts';
import 'pdfjs-dist/build/pdf.worker.min.mjs';
