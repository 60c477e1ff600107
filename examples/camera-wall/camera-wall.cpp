// A video wall: one tile for each source, in an SDL window.
//
//     camera-wall DESCRIPTION.xml...
//
// The renderer calls the handlers on its own threads. They only copy what they are given into the tiles, and the main
// thread, which owns the window and the toolkit, draws from there.
#include <Ostrakit/Ostrakit.h>
#include <SDL.h>
#include <SDL_test_font.h>

#include <algorithm>
#include <cmath>
#include <ctime>
#include <fstream>
#include <iostream>
#include <mutex>
#include <sstream>
#include <stdexcept>
#include <utility>

namespace {

using Renderer = NmToolkit::ImRendererToolkit;

constexpr char Keys[] =
    "L live   Space pause   Left/Right step   Home/End first/last   P play   B backwards   +/- speed   Esc quit";
constexpr int TextScale = 2, TextHeight = FONT_CHARACTER_SIZE * TextScale, BarHeight = TextHeight + 8, Gap = 4;

template <class T>
using Owner = std::unique_ptr<T, void (*)(T*)>;

// Handlers fill a tile on the renderer's threads and the main thread draws it, with Tiles::mutex
// held on both sides. Only the main thread touches the texture, which belongs to the window's SDL
// renderer.
struct Tile {
    int state = Renderer::SourceState::Disconnected;
    std::uint32_t flags = 0;

    // The latest picture. It has no pixels if it is a blank.
    std::vector<std::uint8_t> pixels;
    int width = 0, height = 0;
    // The handler sets isNew and drawing clears it, so that a picture is uploaded to the texture
    // once, however often it is drawn.
    bool isNew = false, isLive = false;
    std::int64_t time = 0;
    std::string codec;

    Owner<SDL_Texture> texture{nullptr, SDL_DestroyTexture};
};

struct Tiles {
    std::mutex mutex;
    std::map<int, Tile> byId;
};

class PictureHandler : public Renderer::ImRenderingHandler {
public:
    explicit PictureHandler(Tiles& tiles) : mTiles(tiles) {}

    // The pixels may change once this returns, so they are copied here.
    void OnRendering(const Renderer::RenderingInformationMap& sources) override {
        const std::lock_guard lock(mTiles.mutex);
        for (const auto& [id, information] : sources)
            Copy(dynamic_cast<const Renderer::ImD3D9SurfaceRenderingInformation&>(*information), mTiles.byId[id]);
    }

private:
    static void Copy(const Renderer::ImD3D9SurfaceRenderingInformation& picture, Tile& tile) {
        std::int64_t left, top, right, bottom;
        picture.GetVisibleRectangle(left, top, right, bottom);
        const NmToolkit::ImPresentSurface* surface = picture.GetD3D9Surface();
        // Cleared before the test, so that a blank, which has no surface or a width of 1, leaves
        // the tile without pixels. Size and time stay those of the last real picture, and GetTime
        // still finds that time.
        tile.pixels.clear();
        tile.isNew = true;
        if (surface == nullptr || right - left == 1) return;

        for (std::int64_t y = top; y < bottom; ++y) {
            // The stride may be larger than the visible part, so rows are copied one by one, at 4
            // bytes a pixel: a width of 480 gives 1920 bytes. The result has no gaps, which Upload
            // relies on.
            const std::uint8_t* row = surface->GetData() + y * surface->GetRowStride();
            tile.pixels.insert(tile.pixels.end(), row + left * 4, row + right * 4);
        }
        tile.width = static_cast<int>(right - left);
        tile.height = static_cast<int>(bottom - top);
        tile.isLive = picture.IsLive();
        tile.time = picture.GetImageTime();
        tile.codec = picture.GetCodecName();
    }

    Tiles& mTiles;
};

class StateHandler : public Renderer::ImSourceStateHandler {
public:
    explicit StateHandler(Tiles& tiles) : mTiles(tiles) {}

    void OnSourceStateChanged(int id, int state, std::uint32_t flags) override {
        const std::lock_guard lock(mTiles.mutex);
        mTiles.byId[id].state = state;
        mTiles.byId[id].flags = flags;
    }

private:
    Tiles& mTiles;
};

std::string ReadFile(const std::string& path) {
    std::ifstream file(path);
    if (!file) throw std::runtime_error("Cannot read " + path);
    std::ostringstream text;
    text << file.rdbuf();
    return text.str();
}

std::string FormatTime(std::int64_t milliseconds) {
    const std::time_t seconds = milliseconds / 1000;
    char text[16];
    std::strftime(text, sizeof text, "%T.", std::localtime(&seconds));
    // Hundredths with a leading zero: 45 ms gives 4, then 104, then 04.
    return text + std::to_string(100 + milliseconds % 1000 / 10).substr(1);
}

template <class T>
T* Check(T* result) {
    if (result == nullptr) throw std::runtime_error(SDL_GetError());
    return result;
}

class Wall {
public:
    explicit Wall(const std::vector<std::string>& files) : mCount(static_cast<int>(files.size())) {
        if (!mRenderer) throw std::runtime_error("Cannot create the renderer");
        mRenderer->Start();
        // The handlers are in place before any source is added, so the first states and pictures
        // can reach the tiles. The call of OnKey at the end starts live video and sets the mode.
        mRenderer->SetRenderingHandler(new PictureHandler(mTiles));
        mRenderer->SetSourceStateHandler(new StateHandler(mTiles));
        Renderer::SourceList sources;
        for (const std::string& file : files) sources.emplace_back(ReadFile(file), MakeParameters());
        mIds = mRenderer->AddSources(sources);
        mRenderer->ConnectSources({mIds.begin(), mIds.end()});
        OnKey(SDLK_l);
    }

    void Run() {
        for (bool isAnnounced = false;;) {
            SDL_Event event;
            // Waits at most 15 ms for an event, takes the others without waiting, then draws. The
            // wall is thus redrawn even while nobody touches the window.
            for (int pending = SDL_WaitEventTimeout(&event, 15); pending != 0; pending = SDL_PollEvent(&event)) {
                if (event.type == SDL_QUIT || (event.type == SDL_KEYDOWN && event.key.keysym.sym == SDLK_ESCAPE))
                    return;
                if (event.type == SDL_KEYDOWN) OnKey(event.key.keysym.sym);
                if (event.type == SDL_WINDOWEVENT && event.window.event == SDL_WINDOWEVENT_SIZE_CHANGED) OnResize();
            }
            // std::exchange runs only when each tile has a picture, so the line is printed the
            // first time and not again.
            if (Draw() == mCount && !std::exchange(isAnnounced, true))
                std::cout << "All " << mCount << " tiles show a picture." << std::endl;
        }
    }

private:
    static Owner<SDL_Window> OpenWindow() {
        SDL_Rect screen{0, 0, 1280, 720};
        SDL_GetDisplayUsableBounds(0, &screen);
        return {Check(SDL_CreateWindow("Camera wall", SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED,
                                       std::min(screen.w, 1920), std::min(screen.h, 1080), SDL_WINDOW_RESIZABLE)),
                SDL_DestroyWindow};
    }

    SDL_Rect GetTileArea(int index) const {
        int width, height;
        SDL_GetWindowSize(mWindow.get(), &width, &height);
        // Close to a square: 5 tiles get 3 columns and (5 + 2) / 3 = 2 rows. main ensures that
        // mCount is at least 1, so nothing is divided by zero.
        const int columns = static_cast<int>(std::ceil(std::sqrt(mCount))), rows = (mCount + columns - 1) / columns;
        width = (width - Gap) / columns;
        height = (height - BarHeight - Gap) / rows;
        // A cell includes one gap. With 16 tiles in 1280 by 720 and a bar of 24, cells are 319 by
        // 173 and tiles 315 by 169; index 5 is at 323, 177. The minimum of 2 keeps the sizes
        // positive in a tiny window.
        return {Gap + index % columns * width, Gap + index / columns * height, std::max(width - Gap, 2),
                std::max(height - Gap, 2)};
    }

    std::shared_ptr<Renderer::ImRenderingParameters> MakeParameters() const {
        auto parameters = std::make_shared<Renderer::SmImageRenderingParameters>();
        // Tiles are of equal size, so the first stands for the others. This runs in the
        // constructor too, where the window already exists because members are initialized before
        // the body.
        parameters->windowWidth = GetTileArea(0).w;
        parameters->windowHeight = GetTileArea(0).h;
        parameters->keepAspectRatio = true;
        parameters->latency = 100;
        return parameters;
    }

    void OnResize() {
        std::map<int, std::shared_ptr<Renderer::ImRenderingParameters>> parameters;
        for (const int id : mIds) parameters[id] = MakeParameters();
        mRenderer->UpdateSourceRenderingParameters(parameters);
    }

    // The time of the latest picture on the wall.
    std::int64_t GetTime() {
        const std::lock_guard lock(mTiles.mutex);
        std::int64_t time = 0;
        for (const auto& [id, tile] : mTiles.byId) time = std::max(time, tile.time);
        return time;
    }

    void OnKey(SDL_Keycode key) {
        // GetTime has released the lock before the renderer is called below. The handlers take the
        // same lock, so a call that waited for one of them while it was held would never end.
        const std::int64_t time = GetTime();
        const auto forAll = [&](const std::string& mode, auto call, auto... arguments) {
            mMode = mode;
            for (const int id : mIds) (*mRenderer.*call)(id, arguments...);
        };
        const auto play = [&](double speed) {
            // Limits the size of the speed and keeps its direction: 32 becomes 16, 0.125 becomes
            // 0.25, -32 becomes -16. Doubling and halving therefore work backwards too.
            mSpeed = std::copysign(std::clamp(std::abs(speed), 0.25, 16.0), speed);
            std::ostringstream mode;
            mode << mSpeed << 'x';
            forAll(mode.str(), &Renderer::DoPlayback, time, mSpeed);
        };
        // A step from live video would start at the present time, not at the picture on the screen.
        if (key == SDLK_SPACE || ((key == SDLK_LEFT || key == SDLK_RIGHT) && mMode == "LIVE"))
            forAll("PAUSE", &Renderer::MoveTo, time);

        // Space has been dealt with above and matches no case. An arrow key during live video has
        // paused at the latest picture and now takes its step from there.
        switch (key) {
            case SDLK_l:
                return forAll("LIVE", &Renderer::DoLive, Renderer::UnlimitedFrameRate);
            case SDLK_LEFT:
                return forAll("PAUSE", &Renderer::MovePrevious);
            case SDLK_RIGHT:
                return forAll("PAUSE", &Renderer::MoveNext);
            case SDLK_HOME:
                return forAll("PAUSE", &Renderer::MoveFirst);
            case SDLK_END:
                return forAll("PAUSE", &Renderer::MoveLast);
            case SDLK_p:
                return play(1);
            case SDLK_b:
                return play(-1);
            // keysym.sym names the key without Shift, and plus shares a key with equals on many
            // keyboards.
            case SDLK_PLUS:
            case SDLK_EQUALS:
            case SDLK_KP_PLUS:
                return play(mSpeed * 2);
            case SDLK_MINUS:
            case SDLK_KP_MINUS:
                return play(mSpeed / 2);
        }
    }

    std::string Describe(const Tile& tile) const {
        constexpr const char* states[] = {"Disconnected",      "Connecting",      "No picture",
                                          "Connection failed", "Connection lost", "Reconnecting"};
        if ((tile.flags & Renderer::SourceFlag::NotAuthorized) != 0) return "Login refused";
        // The state is the index, so the texts must be in the order of the SourceState values. A
        // connected source gets a text from here only while it has no pixels.
        if (tile.state != Renderer::SourceState::Connected || tile.pixels.empty()) return states[tile.state];
        return (tile.isLive ? "LIVE" : mMode) + " " + FormatTime(tile.time) + " " + tile.codec;
    }

    void Upload(Tile& tile) {
        // Without a texture the size stays 0 by 0, which differs from that of a real picture, so
        // the first upload creates one. Later a new texture is made only when the size changes.
        int width = 0, height = 0;
        if (tile.texture) SDL_QueryTexture(tile.texture.get(), nullptr, nullptr, &width, &height);
        if (width != tile.width || height != tile.height)
            tile.texture.reset(Check(SDL_CreateTexture(mCanvas.get(), SDL_PIXELFORMAT_BGRA32,
                                                       SDL_TEXTUREACCESS_STREAMING, tile.width, tile.height)));
        SDL_UpdateTexture(tile.texture.get(), nullptr, tile.pixels.data(), tile.width * 4);
    }

    void DrawBar(const SDL_Rect& bar, const std::string& text) {
        SDL_SetRenderDrawColor(mCanvas.get(), 0, 0, 0, 170);
        SDL_RenderFillRect(mCanvas.get(), &bar);
        // Large text needs 16 pixels a character, with one character to spare: 18 characters need
        // 304 and fit a bar of 315, while 20 need 336 and are drawn at half the size.
        const int scale = static_cast<int>(text.size() + 1) * TextHeight <= bar.w ? TextScale : 1;
        SDL_RenderSetScale(mCanvas.get(), static_cast<float>(scale), static_cast<float>(scale));
        SDL_SetRenderDrawColor(mCanvas.get(), 235, 235, 235, 255);
        // SDL multiplies coordinates by the scale, so they are divided by it first. The scale goes
        // back to 1 below, or later drawing would be enlarged as well.
        SDLTest_DrawString(mCanvas.get(), (bar.x + 8) / scale, (bar.y + bar.h / 2) / scale - FONT_CHARACTER_SIZE / 2,
                           text.c_str());
        SDL_RenderSetScale(mCanvas.get(), 1, 1);
    }

    // Returns whether the tile has a picture.
    bool DrawTile(Tile& tile, SDL_Rect area) {
        const bool hasPicture = !tile.pixels.empty();
        if (hasPicture) {
            if (std::exchange(tile.isNew, false)) Upload(tile);
            // The renderer shrinks pictures to the tile, but leaves enlarging to the host.
            const double scale = std::min(1.0 * area.w / tile.width, 1.0 * area.h / tile.height);
            // Fits the picture in and centres it: 480 by 270 in an area of 960 by 600 is scaled by
            // 2, the smaller ratio, to 960 by 540, 30 pixels down. From then on area is the
            // picture's, so the bar lies on its lower edge.
            const int width = static_cast<int>(tile.width * scale), height = static_cast<int>(tile.height * scale);
            area = {area.x + (area.w - width) / 2, area.y + (area.h - height) / 2, width, height};
            SDL_RenderCopy(mCanvas.get(), tile.texture.get(), nullptr, &area);
        }
        DrawBar({area.x, area.y + area.h - BarHeight, area.w, BarHeight}, Describe(tile));
        return hasPicture;
    }

    // Returns how many tiles have a picture.
    int Draw() {
        // Without blending, the alpha of 170 in DrawBar would have no effect and the bars would
        // hide the picture.
        SDL_SetRenderDrawBlendMode(mCanvas.get(), SDL_BLENDMODE_BLEND);
        SDL_SetRenderDrawColor(mCanvas.get(), 24, 26, 30, 255);
        SDL_RenderClear(mCanvas.get());
        int pictures = 0;
        for (int index = 0; index < mCount; ++index) {
            // Locked for one tile at a time, so that the handlers can get in between. The lock
            // must cover the upload, which reads the pixels.
            const std::lock_guard lock(mTiles.mutex);
            pictures += DrawTile(mTiles.byId[mIds[index]], GetTileArea(index));
        }
        int width, height;
        SDL_GetWindowSize(mWindow.get(), &width, &height);
        DrawBar({0, height - BarHeight, width, BarHeight}, Keys);
        SDL_RenderPresent(mCanvas.get());
        return pictures;
    }

    // Members are created in this order and destroyed in reverse. The canvas needs the window, and
    // the textures in the tiles must go before the canvas that made them.
    const int mCount;
    const Owner<SDL_Window> mWindow = OpenWindow();
    const Owner<SDL_Renderer> mCanvas{Check(SDL_CreateRenderer(mWindow.get(), -1, 0)), SDL_DestroyRenderer};
    Tiles mTiles;
    // Declared after the tiles, so that it is deleted while its handlers can still use them.
    const Owner<Renderer> mRenderer{
        dynamic_cast<Renderer*>(CreateInstance("<toolkit type='renderer'><provider>vr</provider></toolkit>")),
        [](Renderer* renderer) { DeleteInstance(renderer); }};
    std::vector<int> mIds;
    std::string mMode;
    double mSpeed = 1;
};

}  // namespace

int main(int argc, char** argv) try {
    if (argc < 2) throw std::invalid_argument("Usage: camera-wall DESCRIPTION.xml...");
    if (SDL_Init(SDL_INIT_VIDEO) != 0) throw std::runtime_error(SDL_GetError());
    // SDL reads this hint when a texture is created, so it is set before the wall exists.
    SDL_SetHint(SDL_HINT_RENDER_SCALE_QUALITY, "linear");
    // The temporary wall is destroyed at the end of this statement, so its window and textures are
    // gone before SDL_Quit.
    Wall({argv + 1, argv + argc}).Run();
    SDL_Quit();
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
