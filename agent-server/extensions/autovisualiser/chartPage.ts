const styles = `
  :root {
    --series-0: light-dark(#2f6db3, #7fb6ee); --series-1: light-dark(#d08326, #e8b86b);
    --series-2: light-dark(#2c8a68, #70ca9c); --series-3: light-dark(#b9485c, #f08b93);
    --series-4: light-dark(#7a62b3, #b5a2e8); --series-5: light-dark(#3aa0b0, #6fcfdb);
    --series-6: light-dark(#8a6a4c, #c2a284); --series-7: light-dark(#77818f, #979ca4);
  }
  body { margin: 0; color: var(--color-text-primary); font: 12px/18px var(--font-sans, sans-serif);
    font-variant-numeric: tabular-nums; text-autospace: normal; }
  figure { box-sizing: border-box; display: flex; flex-direction: column; gap: 6px; margin: 0;
    height: 340px; padding: 12px 16px; }
  [data-mode='fullscreen'] figure, [data-mode='pip'] figure { height: 100vh; }
  [data-mode='fullscreen'] figure { padding: 24px 40px; }
  figcaption { flex: none; margin-right: 56px; overflow: hidden; white-space: nowrap;
    text-overflow: ellipsis; font-size: 14px; line-height: 22px; font-weight: 600; }
  small { margin-left: 8px; font-size: 12px; font-weight: 400; color: var(--color-text-tertiary); }
  ul { display: flex; flex-wrap: wrap; gap: 2px 16px; margin: 0; padding: 0; list-style: none;
    color: var(--color-text-secondary); }
  ul:empty { display: none; }
  li i { display: inline-block; width: 9px; height: 9px; margin-right: 6px; border-radius: 2px; }
  svg { flex: 1; width: 100%; min-height: 0; }
  text { fill: var(--color-text-secondary); }
  line { stroke: var(--color-border-primary); shape-rendering: crispEdges; }
  line.zero { stroke: var(--color-border-tertiary); }
  .column { fill: transparent; }
  .column:hover { fill: var(--color-text-primary); fill-opacity: 0.05; }
  .slice { stroke: var(--color-background-primary); stroke-width: 2; stroke-linejoin: round; }
`;

/** Labels come from a model: they enter the page as text nodes only. */
const drawing = `
  const svg = document.querySelector('svg');
  const colour = (index) => 'var(--series-' + index + ')';
  const numbers = new Intl.NumberFormat('en', { maximumSignificantDigits: 12 });
  const written = (value) => (value === null ? '—' : numbers.format(value).replace('-', '−'));
  const ruler = document.createElement('canvas').getContext('2d');
  const widthOf = (text) => ruler.measureText(text).width;

  function add(parent, tag, attributes, text) {
    const element = document.createElementNS(parent.namespaceURI, tag);
    for (const name in attributes) element.setAttribute(name, attributes[name]);
    if (text !== undefined) element.textContent = text;
    return parent.appendChild(element);
  }

  function write(x, y, anchor, text) {
    add(svg, 'text', { x, y, 'text-anchor': anchor, 'dominant-baseline': 'central' }, text);
  }

  function cut(text, room) {
    if (widthOf(text) <= room) return text;
    const letters = [...text].slice(0, 80);
    while (letters.length > 1 && widthOf(letters.join('') + '…') > room) letters.pop();
    return letters.join('') + '…';
  }

  /** Round values from 0 or below to the largest one or above. */
  function ticksOf(values) {
    const low = Math.min(0, ...values);
    const high = Math.max(0, ...values) || (low < 0 ? 0 : 1);
    const rough = (high - low) / 5;
    const power = 10 ** Math.floor(Math.log10(rough));
    const step = power * [1, 2, 2.5, 5, 10].find((factor) => factor * power >= rough);
    const first = Math.floor(low / step);
    const length = Math.ceil(high / step) - first + 1;
    return Array.from({ length }, (_, index) => (first + index) * step + 0);
  }

  function describe({ labels, series }, at) {
    const values = series.map(({ name, values }) => name + ' ' + written(values[at]));
    return [labels[at], ...values].join('\\n');
  }

  function drawAxes({ labels, series }, width, height) {
    const values = series.flatMap((each) => each.values).filter((value) => value !== null);
    const ticks = ticksOf(values);
    const left = Math.max(...ticks.map((tick) => widthOf(written(tick)))) + 10;
    const bottom = height - (ticks[0] < 0 ? 38 : 24);
    const band = (width - left) / labels.length;
    const x = (at) => left + band * (at + 0.5);
    const y = (value) => bottom - ((value - ticks[0]) / (ticks.at(-1) - ticks[0])) * (bottom - 20);
    for (const tick of ticks) {
      add(svg, 'line', { x1: left, x2: width, y1: y(tick), y2: y(tick), class: tick ? '' : 'zero' });
      write(left - 8, y(tick), 'end', written(tick));
    }
    const wanted = Math.min(Math.max(...labels.map(widthOf)) + 8, labels.length > 12 ? 96 : 28);
    const every = Math.ceil(wanted / band);
    labels.forEach((label, at) => {
      const text = cut(label, band * every - 6);
      const half = widthOf(text) / 2;
      const fits = x(at) >= half && x(at) + half <= width;
      if (at % every === 0 && fits) write(x(at), height - 10, 'middle', text);
    });
    const longest = Math.max(...values.map((value) => widthOf(written(value)))) + 4;
    const writeValue = (centre, value, room) => {
      if (longest <= room) write(centre, y(value) + (value < 0 ? 11 : -11), 'middle', written(value));
    };
    return { x, y, band, bottom, writeValue };
  }

  function drawBars({ series }, { x, y, band, writeValue }) {
    const room = Math.min((band * 0.72) / series.length, 64);
    const width = room > 6 ? room - 2 : room;
    series.forEach(({ values }, index) => values.forEach((value, at) => {
      if (value === null) return;
      const centre = x(at) + room * (index - (series.length - 1) / 2);
      const top = Math.min(y(value), y(0));
      const height = Math.abs(y(value) - y(0));
      add(svg, 'rect', { x: centre - width / 2, y: top, width, height, rx: 2, fill: colour(index) });
      writeValue(centre, value, series.length > 1 ? room : band);
    }));
  }

  function drawLines({ series }, { x, y, band, writeValue }) {
    series.forEach(({ values }, index) => {
      let d = '';
      values.forEach((value, at) => {
        if (value === null) return;
        const isFirst = (values[at - 1] ?? null) === null;
        const isAlone = isFirst && (values[at + 1] ?? null) === null;
        d += (isFirst ? 'M' : 'L') + x(at) + ' ' + y(value);
        const dot = { cx: x(at), cy: y(value), r: 3, fill: colour(index) };
        if (band > 16 || isAlone) add(svg, 'circle', dot);
        if (series.length === 1) writeValue(x(at), value, band);
      });
      const stroke = { stroke: colour(index), 'stroke-width': 2, 'stroke-linejoin': 'round' };
      add(svg, 'path', { d, fill: 'none', ...stroke });
    });
  }

  function drawPie(chart, width, height) {
    const { values } = chart.series[0];
    const sum = values.reduce((total, value) => total + value, 0);
    const notes = values.map((value) => written(value) + ' · ' + ((value / sum) * 100).toFixed(1) + '%');
    const noteWidth = Math.max(...notes.map(widthOf));
    const nameWidth = Math.min(Math.max(...chart.labels.map(widthOf)), width / 4);
    const listWidth = nameWidth + noteWidth + 32;
    const r = Math.max(20, Math.min(height / 2 - 4, (width - listWidth - 28) / 2));
    const cx = (width - listWidth - 28) / 2;
    const cy = height / 2;
    const point = (part) => [cx + r * Math.sin(part * 2 * Math.PI), cy - r * Math.cos(part * 2 * Math.PI)];
    const arc = (part) => 'A' + [r, r, 0, 0, 1, ...point(part)].join(' ');
    let start = 0;
    values.forEach((value, at) => {
      const end = start + value / sum;
      // One arc cannot be a whole circle, so there are two halves.
      const rim = point(start).join(' ') + arc((start + end) / 2) + arc(end) + 'Z';
      const d = value === sum ? 'M' + rim : 'M' + cx + ' ' + cy + 'L' + rim;
      if (value) add(add(svg, 'path', { d, fill: colour(at), class: 'slice' }), 'title', {}, describe(chart, at));
      start = end;
      const left = cx + r + 28;
      const row = cy + (at - (values.length - 1) / 2) * 24;
      add(svg, 'rect', { x: left, y: row - 4.5, width: 9, height: 9, rx: 2, fill: colour(at) });
      write(left + 16, row, 'start', cut(chart.labels[at], nameWidth));
      write(left + listWidth, row, 'end', notes[at]);
    });
  }

  function drawChart(chart) {
    const { width, height } = svg.getBoundingClientRect();
    svg.replaceChildren();
    if (width < 100) return;
    ruler.font = '12px ' + getComputedStyle(document.body).fontFamily;
    if (chart.type === 'pie') return drawPie(chart, width, height);
    const axes = drawAxes(chart, width, height);
    (chart.type === 'bar' ? drawBars : drawLines)(chart, axes);
    chart.labels.forEach((_, at) => {
      const box = { x: axes.x(at) - axes.band / 2, y: 0, width: axes.band, height: axes.bottom };
      add(add(svg, 'rect', { ...box, class: 'column' }), 'title', {}, describe(chart, at));
    });
  }

  function drawCaption(chart) {
    const caption = document.querySelector('figcaption');
    const legend = document.querySelector('ul');
    caption.textContent = caption.title = chart.title;
    if (chart.unit) add(caption, 'small', {}, chart.unit);
    legend.replaceChildren();
    chart.series.forEach(({ name }, index) => {
      if (chart.series.length === 1) return;
      const item = add(legend, 'li');
      add(item, 'i', { style: 'background:' + colour(index) });
      item.append(name);
    });
    svg.ariaLabel = chart.labels.map((_, at) => describe(chart, at).replaceAll('\\n', ' ')).join('; ');
  }
`;

const talking = `
  let chart;
  const redraw = () => chart && drawChart(chart);
  const tell = (message) => parent.postMessage({ jsonrpc: '2.0', ...message }, '*');

  function follow({ theme, styles, displayMode }) {
    const root = document.documentElement;
    if (theme) root.style.colorScheme = theme;
    if (displayMode) root.dataset.mode = displayMode;
    for (const name in styles?.variables) root.style.setProperty(name, styles.variables[name]);
    if (styles) redraw();
    // Elsewhere it fills what there is, and the window must not make more room than that.
    const height = displayMode === 'inline' ? 340 : 1;
    if (displayMode) tell({ method: 'ui/notifications/size-changed', params: { height } });
  }

  addEventListener('message', ({ source, data }) => {
    if (source !== parent) return;
    if (data.id === 1 && data.result) {
      tell({ method: 'ui/notifications/initialized' });
      follow(data.result.hostContext);
    }
    if (data.method === 'ui/notifications/host-context-changed') follow(data.params);
    if (data.method === 'ui/notifications/tool-input') {
      chart = data.params.arguments;
      drawCaption(chart);
      redraw();
    }
  });
  new ResizeObserver(redraw).observe(svg);
  tell({
    id: 1,
    method: 'ui/initialize',
    params: {
      protocolVersion: '2026-01-26',
      appInfo: { name: '图表', version: '1.0.0' },
      appCapabilities: { availableDisplayModes: ['inline', 'fullscreen', 'pip'] },
    },
  });
`;

/** An MCP app without a library or a request: it draws the arguments of `show_chart`. */
export const chartPage = `<!doctype html>
<html lang="zh-CN">
  <head><meta charset="utf-8" /><style>${styles}</style></head>
  <body>
    <figure><figcaption></figcaption><ul></ul><svg role="img"></svg></figure>
    <script>${drawing}${talking}</script>
  </body>
</html>
`;
