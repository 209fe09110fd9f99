/**
 * Draws a static picture of three numbered rows, the last with a masked token, a copy button and a
 * mouse pointer. The row texts come from this list, but the token, button and pointer have fixed
 * coordinates, so adding or removing a row means moving them too.
 */
const steps = ['打开 Agent 客户端', '添加官方 MCP 服务', '个人 Token'];

/** Shows on a drawing of the service's page where the token is copied. */
export function TokenPageGuide() {
  return (
    <svg
      role="img"
      aria-label="鼠标点击第 3 项个人 Token 右侧的复制按钮"
      viewBox="0 0 740 282"
      className="w-full rounded-lg border bg-background-secondary"
    >
      <text x="28" y="40" className="fill-text-primary text-[19px] font-semibold">
        Agent 原生接入流程
      </text>
      {steps.map((step, index) => {
        // The tops are 62, 132 and 202. The third row ends at 258, inside the view box height of
        // 282, and encloses the button drawn from 212 to 248.
        const top = 62 + index * 70;
        // The stronger outline belongs to the row that the pointer aims at.
        const isLast = index === steps.length - 1;
        return (
          <g key={step}>
            <rect
              x="28"
              y={top}
              width="684"
              height="56"
              rx="10"
              className={
                isLast
                  ? 'fill-background-primary stroke-text-secondary'
                  : 'fill-background-primary stroke-border-primary'
              }
            />
            <text x="50" y={top + 35} className="fill-text-secondary text-[18px]">
              {index + 1}　{step}
            </text>
          </g>
        );
      })}
      <text x="226" y="237" className="fill-text-tertiary text-[18px]">
        ••••••••••••••••••••••••
      </text>
      <rect x="612" y="212" width="82" height="36" rx="6" className="fill-background-inverse" />
      <text x="653" y="236" textAnchor="middle" className="fill-text-inverse text-[17px]">
        复制
      </text>
      <path
        d="M0 0v26l7-6 5 11 5-2-5-11h9z"
        transform="translate(672 236)"
        className="fill-text-primary stroke-background-primary stroke-2 transition-[translate] delay-300 duration-1000 motion-reduce:transition-none starting:-translate-x-60 starting:-translate-y-24"
      />
    </svg>
  );
}
