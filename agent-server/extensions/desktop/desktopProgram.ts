/** PowerShell compiles a program that never changes: whatever a call brings comes to it as data. */
export const DESKTOP_COMMAND = [
  "$ErrorActionPreference = 'Stop'",
  "$ProgressPreference = $WarningPreference = 'SilentlyContinue'",
  '$program = $env:ORVANE_DESKTOP_PROGRAM',
  // The compiler starts with these variables too, and fails when they are too long together.
  'Remove-Item Env:ORVANE_DESKTOP_PROGRAM',
  'Add-Type -TypeDefinition $program -IgnoreWarnings ' +
    '-ReferencedAssemblies System.Drawing, System.Web.Extensions',
  '[OrvaneDesktop]::Serve([int]$env:ORVANE_DESKTOP_APPLICATION)',
].join('; ');

/**
 * Answers each line on its standard input, a JSON object, with one such line; it ends with its
 * input. In ASCII and C# 5, for the compiler that comes with Windows.
 */
export const DESKTOP_PROGRAM = String.raw`
using System;
using System.Collections;
using System.Collections.Generic;
using System.Drawing;
using System.Drawing.Drawing2D;
using System.Drawing.Imaging;
using System.IO;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;
using System.Web.Script.Serialization;

public static class OrvaneDesktop
{
    // Windows take this long to come up, and programs to act on what they got.
    const int SettleMs = 200;
    const int FrontLimitMs = 1000;
    const int LongestSide = 1600;
    const int CharactersAtOnce = 20;

    class Refusal : Exception { public Refusal(string reason) : base(reason) { } }

    struct Spot { public int X, Y; }
    struct Area { public int Left, Top, Right, Bottom; }
    struct MouseEvent { public int X, Y, Amount; public uint Kind, Time; public IntPtr Extra; }
    struct KeyEvent { public ushort Key, Scan; public uint Kind, Time; public IntPtr Extra; }
    [StructLayout(LayoutKind.Explicit)]
    struct DeviceEvent
    {
        [FieldOffset(0)] public MouseEvent Mouse;
        [FieldOffset(0)] public KeyEvent Key;
    }
    struct InputEvent { public uint Device; public DeviceEvent Event; }

    delegate bool WindowVisitor(IntPtr window, IntPtr data);
    delegate bool ScreenVisitor(IntPtr screen, IntPtr context, ref Area area, IntPtr data);

    [DllImport("user32.dll")] static extern bool EnumWindows(WindowVisitor visit, IntPtr data);
    [DllImport("user32.dll")] static extern bool EnumDisplayMonitors(IntPtr context, IntPtr clip, ScreenVisitor visit, IntPtr data);
    [DllImport("user32.dll")] static extern bool IsWindowVisible(IntPtr window);
    [DllImport("user32.dll")] static extern bool IsIconic(IntPtr window);
    [DllImport("user32.dll")] static extern int GetWindowLong(IntPtr window, int index);
    [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int length);
    [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
    [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
    [DllImport("user32.dll")] static extern bool SetForegroundWindow(IntPtr window);
    [DllImport("user32.dll")] static extern IntPtr GetLastActivePopup(IntPtr window);
    [DllImport("user32.dll")] static extern IntPtr GetShellWindow();
    [DllImport("user32.dll")] static extern bool ShowWindow(IntPtr window, int command);
    [DllImport("user32.dll")] static extern IntPtr WindowFromPoint(Spot spot);
    [DllImport("user32.dll")] static extern IntPtr GetAncestor(IntPtr window, uint kind);
    [DllImport("user32.dll")] static extern bool SetCursorPos(int x, int y);
    [DllImport("user32.dll")] static extern int GetSystemMetrics(int index);
    [DllImport("user32.dll")] static extern uint MapVirtualKey(uint key, uint kind);
    [DllImport("user32.dll")] static extern uint SendInput(uint count, InputEvent[] events, int size);
    [DllImport("user32.dll")] static extern IntPtr SetThreadDpiAwarenessContext(IntPtr context);
    [DllImport("user32.dll")] static extern bool SetProcessDPIAware();
    [DllImport("dwmapi.dll")] static extern int DwmGetWindowAttribute(IntPtr window, int attribute, out int value, int size);
    [DllImport("kernel32.dll")] static extern IntPtr OpenProcess(uint access, bool inherit, uint process);
    [DllImport("kernel32.dll")] static extern bool CloseHandle(IntPtr handle);
    [DllImport("ntdll.dll")] static extern int NtQueryInformationProcess(IntPtr process, int kind, [Out] IntPtr[] facts, int size, out int length);

    static uint application;

    public static void Serve(int applicationProcess)
    {
        application = (uint)applicationProcess;
        UseRealPixels();
        var json = new JavaScriptSerializer { MaxJsonLength = int.MaxValue };
        var requests = new StreamReader(Console.OpenStandardInput(), new UTF8Encoding(false));
        var replies = new StreamWriter(Console.OpenStandardOutput(), new UTF8Encoding(false));
        string line;
        while ((line = requests.ReadLine()) != null)
        {
            var request = json.Deserialize<Dictionary<string, object>>(line);
            var reply = new Dictionary<string, object>();
            try { reply["result"] = Run(request); }
            catch (Refusal refusal) { reply["refusal"] = refusal.Message; }
            catch (Exception error) { reply["error"] = error.Message; }
            replies.WriteLine(json.Serialize(reply));
            replies.Flush();
        }
    }

    // Otherwise Windows would tell and take the positions of a coarser screen.
    static void UseRealPixels()
    {
        try { if (SetThreadDpiAwarenessContext(new IntPtr(-4)) != IntPtr.Zero) return; }
        catch (EntryPointNotFoundException) { }
        SetProcessDPIAware();
    }

    static Dictionary<string, object> Run(Dictionary<string, object> request)
    {
        var action = (string)request["action"];
        if (action == "windows") return List();
        if (action == "focus") Focus((string)request["title"]);
        else StepAside();
        if (action == "screenshot") return Capture((int)request["screen"]);
        if (action == "move") Point(request);
        if (action == "click") Click(request);
        if (action == "scroll") Scroll(request);
        if (action == "type") Type((string)request["text"]);
        if (action == "keys") Press((ArrayList)request["keys"]);
        Thread.Sleep(SettleMs);
        return Front();
    }

    static Dictionary<string, object> Front()
    {
        var told = new Dictionary<string, object>();
        told["window"] = TitleOf(GetForegroundWindow());
        return told;
    }

    static string TitleOf(IntPtr window)
    {
        var title = new StringBuilder(500);
        GetWindowText(window, title, title.Capacity);
        return title.ToString();
    }

    // The windows of the application that asks, or of a program that it shows itself with.
    static bool IsOwn(IntPtr window)
    {
        uint process;
        GetWindowThreadProcessId(window, out process);
        return process != 0 && (process == application || ParentOf(process) == application);
    }

    static uint ParentOf(uint process)
    {
        var handle = OpenProcess(0x1000, false, process);
        if (handle == IntPtr.Zero) return 0;
        var facts = new IntPtr[6];
        int length;
        var failed = NtQueryInformationProcess(handle, 0, facts, IntPtr.Size * facts.Length, out length);
        CloseHandle(handle);
        return failed != 0 ? 0 : (uint)facts[5].ToInt64();
    }

    // The windows from front to back, as a user sees them.
    static List<IntPtr> Windows()
    {
        var found = new List<IntPtr>();
        EnumWindows(delegate(IntPtr window, IntPtr data)
        {
            int hidden;
            if (DwmGetWindowAttribute(window, 14, out hidden, 4) != 0) hidden = 0;
            var isTool = (GetWindowLong(window, -20) & 0x80) != 0 || window == GetShellWindow();
            if (IsWindowVisible(window) && hidden == 0 && !isTool && TitleOf(window) != "" && !IsOwn(window))
                found.Add(window);
            return true;
        }, IntPtr.Zero);
        return found;
    }

    static Dictionary<string, object> List()
    {
        var windows = new List<object>();
        foreach (var window in Windows())
        {
            var told = new Dictionary<string, object>();
            told["title"] = TitleOf(window);
            if (IsIconic(window)) told["minimized"] = true;
            windows.Add(told);
        }
        var list = new Dictionary<string, object>();
        list["windows"] = windows;
        return list;
    }

    static void Focus(string title)
    {
        var windows = Windows();
        var found = windows.Find(delegate(IntPtr window) { return TitleOf(window) == title; });
        if (found == IntPtr.Zero) found = windows.Find(delegate(IntPtr window)
        {
            return TitleOf(window).IndexOf(title, StringComparison.OrdinalIgnoreCase) >= 0;
        });
        if (found == IntPtr.Zero) throw new Refusal("no window");
        Activate(found);
    }

    static void Activate(IntPtr window)
    {
        if (IsIconic(window)) ShowWindow(window, 9);
        // A dialog stands for the window that waits for it.
        var front = GetLastActivePopup(window);
        // Only the program that had the latest input may choose what is in front: a move by nothing.
        SendInput(1, new InputEvent[1], Marshal.SizeOf(typeof(InputEvent)));
        SetForegroundWindow(front);
        for (var waited = 0; GetForegroundWindow() != front; waited += 20)
        {
            if (waited >= FrontLimitMs) throw new Refusal("not in front");
            Thread.Sleep(20);
        }
        Thread.Sleep(SettleMs);
    }

    // After its user has allowed a step, the application is in front of the window that it is for.
    static void StepAside()
    {
        if (!IsOwn(GetForegroundWindow())) return;
        var before = Windows().Find(delegate(IntPtr window)
        {
            var staysOnTop = (GetWindowLong(window, -20) & 0x8) != 0;
            return !IsIconic(window) && !staysOnTop;
        });
        if (before != IntPtr.Zero) Activate(before);
    }

    static Dictionary<string, object> Capture(int number)
    {
        var screens = new List<Area>();
        EnumDisplayMonitors(IntPtr.Zero, IntPtr.Zero, delegate(IntPtr screen, IntPtr context, ref Area area, IntPtr data)
        {
            // The main one begins at the origin.
            screens.Insert(area.Left == 0 && area.Top == 0 ? 0 : screens.Count, area);
            return true;
        }, IntPtr.Zero);
        if (number > screens.Count) throw new Refusal("no screen");
        var place = screens[number - 1];
        var size = new Size(place.Right - place.Left, place.Bottom - place.Top);
        var scale = Math.Min(1.0, (double)LongestSide / Math.Max(size.Width, size.Height));
        var told = Front();
        using (var screen = new Bitmap(size.Width, size.Height, PixelFormat.Format24bppRgb))
        using (var picture = new Bitmap((int)(size.Width * scale), (int)(size.Height * scale), PixelFormat.Format24bppRgb))
        using (var bytes = new MemoryStream())
        {
            using (var canvas = Graphics.FromImage(screen))
                canvas.CopyFromScreen(place.Left, place.Top, 0, 0, size);
            using (var canvas = Graphics.FromImage(picture))
            {
                canvas.InterpolationMode = InterpolationMode.HighQualityBicubic;
                canvas.DrawImage(screen, 0, 0, picture.Width, picture.Height);
            }
            picture.Save(bytes, ImageFormat.Jpeg);
            told["picture"] = Convert.ToBase64String(bytes.ToArray());
            told["width"] = picture.Width;
            told["height"] = picture.Height;
        }
        told["left"] = place.Left;
        told["top"] = place.Top;
        told["scale"] = scale;
        told["screens"] = screens.Count;
        return told;
    }

    static void Send(List<InputEvent> events)
    {
        var sent = SendInput((uint)events.Count, events.ToArray(), Marshal.SizeOf(typeof(InputEvent)));
        if (sent != events.Count) throw new Refusal("no input");
    }

    static InputEvent MouseInput(uint kind, int amount)
    {
        var input = new InputEvent();
        input.Event.Mouse.Kind = kind;
        input.Event.Mouse.Amount = amount;
        return input;
    }

    static InputEvent KeyInput(ushort key, ushort scan, uint kind)
    {
        var input = new InputEvent { Device = 1 };
        input.Event.Key.Key = key;
        input.Event.Key.Scan = scan;
        input.Event.Key.Kind = kind;
        return input;
    }

    static void Point(Dictionary<string, object> request)
    {
        var spot = new Spot { X = (int)request["x"], Y = (int)request["y"] };
        // The agent must not answer in the place of its user.
        if (IsOwn(GetAncestor(WindowFromPoint(spot), 2))) throw new Refusal("own window");
        if (!SetCursorPos(spot.X, spot.Y)) throw new Refusal("no input");
    }

    static void Click(Dictionary<string, object> request)
    {
        Point(request);
        var button = (string)request["button"];
        // People who have swapped the buttons click with the other one.
        if (button != "middle" && GetSystemMetrics(23) != 0) button = button == "left" ? "right" : "left";
        var press = button == "left" ? 0x2u : button == "right" ? 0x8u : 0x20u;
        var events = new List<InputEvent>();
        for (var count = 0; count < (int)request["count"]; count++)
        {
            events.Add(MouseInput(press, 0));
            events.Add(MouseInput(press * 2, 0));
        }
        Send(events);
    }

    static void Scroll(Dictionary<string, object> request)
    {
        Point(request);
        Send(new List<InputEvent> { MouseInput(0x800, -120 * (int)request["steps"]) });
    }

    static IntPtr KeyboardWindow()
    {
        var window = GetForegroundWindow();
        if (IsOwn(window)) throw new Refusal("own window");
        return window;
    }

    static void AddKey(List<InputEvent> events, int at, ushort key)
    {
        // The keys beside the number pad are marked, since the pad has the same ones.
        var extended = (key >= 33 && key <= 46) || (key >= 91 && key <= 93) ? 1u : 0u;
        var scan = (ushort)MapVirtualKey(key, 0);
        events.Insert(at, KeyInput(key, scan, extended));
        events.Insert(at + 1, KeyInput(key, scan, extended | 2));
    }

    static void Type(string text)
    {
        var window = KeyboardWindow();
        for (var start = 0; start < text.Length; start += CharactersAtOnce)
        {
            // What a window that came up meanwhile gets could be anything.
            if (GetForegroundWindow() != window) throw new Refusal("window changed");
            var events = new List<InputEvent>();
            foreach (var letter in text.Substring(start, Math.Min(CharactersAtOnce, text.Length - start)))
            {
                if (letter == '\n') AddKey(events, events.Count, 13);
                else if (letter == '\t') AddKey(events, events.Count, 9);
                else
                {
                    events.Add(KeyInput(0, letter, 4));
                    events.Add(KeyInput(0, letter, 6));
                }
            }
            Send(events);
            Thread.Sleep(10);
        }
    }

    static void Press(ArrayList keys)
    {
        KeyboardWindow();
        var events = new List<InputEvent>();
        // Each key is pressed and let go within the one before it.
        foreach (int key in keys) AddKey(events, events.Count / 2, (ushort)key);
        Send(events);
    }
}
`;
